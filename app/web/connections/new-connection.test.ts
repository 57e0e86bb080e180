/*
 * Checks the plain functions behind the connection dialog: listing, searching and matching types,
 * validating binding names, and limiting frame heights. The tests for types share one catalogue,
 * built from a made-up service whose patterns run from one kind of folder to any https URL.
 */
import { expect, test } from "vitest";
import { bindingsProblem } from "./binding-names.ts";
import { heightsFor } from "./configurator-session.ts";
import { connectionTypes, findWanted, groupTypes, matchesType, type Wanted } from "./connection-types.ts";

const resource = (title: string, urlPattern: string) => ({ title, description: "", urlPattern });
const drive = {
  id: "drive",
  description: { displayName: "Drive" },
  supportedResources: [
    resource("Folder", "https://drive.example/folders/:folder"),
    resource("Project", "https://drive.example/projects/:project/*"),
    resource("Anything", "https://*"),
  ],
};
/**
 * The second service has no resources, and the first test expects no group for it.
 */
const types = connectionTypes([drive, { id: "empty", description: { displayName: "Empty" }, supportedResources: [] }], "Velmo");

test("types are grouped by service, and found by words or by a URL", () => {
  expect(groupTypes(types).map(({ label, types }) => [label, types.length])).toEqual([
    ["AI Model", 1],
    ["Agent", 1],
    ["Drive", 3],
  ]);
  const found = (search: string) => types.filter((type) => matchesType(type, search)).map(({ title }) => title);
  expect(found("drive fol")).toEqual(["Folder"]);
  expect(found("https://drive.example/folders/a")).toEqual(["Folder"]);
  // Every pattern starts with "https", so this shows that a short word isn't searched for in the
  // patterns.
  expect(found("ht")).toEqual([]);
});

// Each row is merged with the vendor id "drive". A URL on another host, and a request that names
// no resource, both end at the catch-all type.
test.each([
  [{ resourceUrlPattern: "https://drive.example/projects/:project/*" }, "Project"],
  [{ resourceUrl: "https://elsewhere.example/" }, "Anything"],
  [{}, "Anything"],
  [{ type: "aiModel" }, "AI Model"],
])("the request %j finds the type %s", (wanted, title) => {
  expect(findWanted(types, { vendorId: "drive", ...wanted } as Wanted)?.title).toBe(title);
});

// Null means that the names are valid. For "2fa" only the start of the message is compared.
test.each([
  [["inbox", "_plan2"], null],
  [["inbox", "inbox"], 'Two bindings are both named "inbox".'],
  [["2fa"], /^Invalid binding name "2fa": binding names must be JavaScript identifiers/],
  [["yield"], 'Invalid binding name "yield": this is a reserved word in JavaScript.'],
  [["constructor"], 'Invalid binding name "constructor": this name collides with a built-in object property.'],
])("the binding names %j: %s", (names, problem) => {
  if (problem instanceof RegExp) expect(bindingsProblem(names)).toMatch(problem);
  else expect(bindingsProblem(names)).toBe(problem);
});

// In a window of 800, both heights are capped at 680, and a requested 50 is raised to 80. Without
// a layout height, the frame's height is used for both. A frame height that isn't a number gives
// null.
test.each([
  [5000, undefined, 800, { frame: 680, layout: 680 }],
  [50, 900, 800, { frame: 80, layout: 680 }],
  [300, 200, 2000, { frame: 300, layout: 200 }],
  [300, undefined, 150, { frame: 80, layout: 80 }],
  ["tall", 200, 800, null],
])("height of a frame that requests %s and %s in a window of %s", (frame, layout, windowHeight, heights) => {
  expect(heightsFor(frame, layout, windowHeight)).toEqual(heights);
});
