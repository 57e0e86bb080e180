/*
 * Checks how error reports from a sandboxed frame are filtered and normalized before they reach
 * the sink, and how arbitrary thrown values become small records. The `report` helper wraps a body
 * in a message event that passes by default, so a test overrides just the part it is about.
 */
import { expect, test, vi } from "vitest";
import { handleFrameErrorMessage, serializeThrownValue } from "./frame-errors.ts";

/**
 * An empty object is enough, because the handler only compares it with `source` by identity.
 */
const frame = {} as Window;
const context = { surface: "configurator" };
/**
 * `told` holds the arguments of the first sink call and stays undefined when the sink was not
 * called.
 */
function report(report: unknown, { source = frame as unknown, origin = "null", type = "brimlos.frontend-error.v1" } = {}) {
  const sink = vi.fn();
  const taken = handleFrameErrorMessage({ source, origin, data: { type, report } } as never, frame, context, sink);
  return { taken, told: sink.mock.calls[0] };
}

test("a frame's error report is accepted with truncated texts and defaults for invalid values", () => {
  const exception = { type: "", message: "m".repeat(2000), stack: "s" };
  // The site is cut to 256 characters including the prefix: 6 for `frame:` plus 250. `handled` is
  // true because only a literal `false` turns it off.
  expect(report({ failureSite: "a".repeat(300), severity: "critical", handled: "no", exception }).told).toEqual([
    `frame:${"a".repeat(250)}`,
    { type: "Error", message: "m".repeat(1024), stack: "s", truncated: true },
    { severity: "error", handled: true, captureMechanism: "explicit", surface: "configurator" },
  ]);
  expect(report({ exception: "plain" }).told?.[1]).toEqual({ type: "stringThrown", message: "plain" });
  // Nothing is cut here, so `truncated` survives from the frame's own flag. An empty message is
  // kept, unlike an empty type.
  expect(report({ exception: { type: "E", message: "", truncated: true } }).told?.[1]).toEqual({
    type: "E",
    message: "",
    truncated: true,
  });
  expect(report({}).told?.slice(0, 2)).toEqual(["frame:frame.unknown", undefined]);
});

// Each row breaks one condition and leaves the others valid.
test.each([
  ["a frame with an origin of its own", {}, { origin: "https://drive.example" }],
  ["another window", {}, { source: {} }],
  ["another kind of message", {}, { type: "handshake" }],
  ["a list", [], {}],
])("%s is not accepted as a report", (_what, body, from) => {
  expect(report(body, from)).toEqual({ taken: false, told: undefined });
});

test.each([
  [null, { type: "NullThrown" }],
  [() => {}, { type: "FunctionThrown" }],
  [Object.assign(new Error("no"), { stack: undefined, name: "" }), { type: "Error", message: "no" }],
  [
    Object.defineProperty({ message: "half" }, "name", {
      // Each field is read in its own try block, so a throwing `name` falls back to "Error"
      // without losing the message.
      get: () => {
        throw new Error();
      },
    }),
    { type: "Error", message: "half" },
  ], // prettier-ignore
])("serializes thrown value %#", (value, record) => {
  expect(serializeThrownValue(value)).toEqual(record);
});
