import { expect, test } from "vitest";
import { formFor, isBuiltIn, type ModelForm, modelOf, problemsOf, providerOptions } from "./model-form.ts";

const keys = { enabled: false, hosted: false, enabledProviders: [] };
const gateway = { enabled: true, hosted: false, enabledProviders: ["openai", "ollama"] };

test("a gateway offers only further models of its providers, and needs no token", () => {
  expect(providerOptions(gateway).map(({ value }) => value)).toEqual(["other-openai", "other-ollama"]);
  expect(providerOptions(keys).filter(({ group }) => group === "Google")).toMatchObject([
    { value: "google:gemini-3.6-flash", label: "Gemini 3.6 Flash" },
    { value: "other-google", label: "Other Google..." },
  ]);
  const form = { ...formFor("other-openai"), id: " gpt:7 ", name: "GPT 7", token: "left over" };
  expect(problemsOf(form, true)).toEqual({});
  expect(modelOf(form, true)).toEqual([
    { type: "agent", id: "gpt:7", name: "GPT 7" },
    { provider: "openai", model: "gpt:7", apiToken: "" },
  ]);
});

test.each<[selection: string, typed: Partial<ModelForm>, missing: (keyof ModelForm)[]]>([
  ["", {}, ["selection"]],
  ["cloudflare:@cf/zai-org/glm-5.2", { token: "  " }, ["token", "accountId"]],
  ["other-anthropic", { token: "t" }, ["id", "name"]],
  ["other-ollama", { id: "gemma4:31b", name: "Gemma" }, []],
  ["other-ollama", { id: "gemma4:31b", name: "Gemma", apiUrl: " " }, ["apiUrl"]],
])("for %j with %j this is missing: %j", (selection, typed, missing) =>
  expect(
    Object.keys(problemsOf({ ...(selection ? formFor(selection) : formFor("other-ollama")), selection, ...typed }, false)),
  ).toEqual(missing),
);

test("built-in models are marked by the server, or else are the suggested models of the gateway's providers", () => {
  const model = (id: string, builtIn?: boolean) => ({ id, name: id, type: "agent", builtIn });
  const cases = [model("gpt-5.6-sol"), model("claude-opus-5"), model("velmo/pro", true), model("gpt-5.6-sol", false)];
  expect(cases.map((one) => isBuiltIn(one, gateway))).toEqual([true, false, true, false]);
  expect(cases.some((one) => isBuiltIn(one, keys))).toBe(false);
});
