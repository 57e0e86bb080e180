/*
 * Runs shareRoom for several window and page widths, with the panel open or closed, and compares
 * which parts give way with the expected list.
 */
import { expect, test } from "vitest";
import { shareRoom } from "./room.ts";

test.each([
  // window, page, panel → who gives way
  [1280, 480, true, []],
  [900, 480, false, []],
  [900, 480, true, ["the sidebar folds"]],
  [900, 660, true, ["the sidebar folds", "the panel lies over the page"]],
  [700, 480, false, []],
  [660, 480, false, ["the sidebar folds"]],
  [400, 480, true, ["the sidebar folds", "the panel lies over the page"]],
])("in %i pixels, with a page of %i and the panel open: %s, %j", (windowWidth, pageWidth, panelOpen, expected) => {
  const room = shareRoom({ windowWidth, sidebarWidth: 420, panelOpen, pageWidth });
  // A flag that is false leaves false in the array and is filtered out, so the sidebar's phrase
  // comes first whenever both apply.
  const given = [room.sidebarFolds && "the sidebar folds", room.panelOver && "the panel lies over the page"].filter(Boolean);
  expect(given).toEqual(expected);
  expect(room.pageWidth + (room.sidebarFolds ? 0 : room.sidebarWidth)).toBeLessThanOrEqual(windowWidth);
});
