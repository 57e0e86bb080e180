/*
 * Feeds fitPanels a table of window, page and panel widths and checks which parts give way, and
 * that what remains visible fits the window.
 */
import { expect, test } from "vitest";
import { fitPanels } from "./panel-layout.ts";
import { PANEL_MIN_WIDTH } from "./workbench/workbench.ts";

test.each([
  // window width, page width, side panel width, expected changes
  [1280, 470, 560, []],
  [1280, 470, 900, ["the sidebar folds"]],
  [900, 470, null, []],
  [900, 470, 560, ["the sidebar folds"]],
  [900, 660, 560, ["the sidebar folds"]],
  [720, 470, 560, ["the sidebar folds"]],
  [700, 470, null, []],
  [660, 470, null, ["the sidebar folds"]],
  [400, 470, 560, ["the sidebar folds", "the panel lies over the page"]],
])("in %i pixels, with a page of %i and a panel of %s: %j", (windowWidth, pageWidth, panelWidth, expected) => {
  const room = fitPanels({ windowWidth, sidebarWidth: 420, panelWidth, pageWidth });
  const given = [room.sidebarFolds && "the sidebar folds", room.panelOver && "the panel lies over the page"].filter(Boolean);
  expect(given).toEqual(expected);
  // A closed panel takes no width and a covering one shares the page's, so both count as 0.
  // Otherwise the panel counts at its minimum, because fitPanels returns no panel width.
  const panel = panelWidth === null || room.panelOver ? 0 : PANEL_MIN_WIDTH;
  expect(room.pageWidth + panel + (room.sidebarFolds ? 0 : room.sidebarWidth)).toBeLessThanOrEqual(windowWidth);
});
