/** Has every part of the mobile runtime think with the models of the person's own account. */
import { isRecord } from "../../common/is-record.ts";

type Settings = Record<string, unknown>;

const MODELS = { main: "velmo/pro-plus", light: "velmo/fast" };

// The runtime's own names. It gives its short form, `default` and `nodes`, to none of the judges, so each part is written out.
const AGENT_ROLES = [
  "planner",
  "summarizer",
  "operator",
  "operator_summarizer",
  "log_reader_sub_agent",
  "log_analyzer",
  "diagnoser",
  "checker",
  "planner_avatar",
  "history_analyzer_expert",
  "diagnoser_expert",
  "explorer",
];
const UTIL_ROLES = ["outputter", "hopper", "video_analyzer", "object_detector"];
const JUDGE_ROLES = ["validator_pixel_safety_net", "planner_validation"];

const STRING = /"(?:\\[\s\S]|[^"\\])*"/.source;
const COMMENT = new RegExp(`${STRING}|//[^\\r\\n]*|/\\*[\\s\\S]*?(?:\\*/|$)`, "g");
const LAST_COMMA = new RegExp(`${STRING}|,(?=\\s*[}\\]])`, "g");

/** JSON without the comments and last commas that people may write in it. */
export function stripJsonComments(text: string): string {
  const outsideStrings = (found: string) => (found.startsWith('"') ? found : "");
  return text.replace(COMMENT, outsideStrings).replace(LAST_COMMA, outsideStrings);
}

const isOurs = (model: unknown) => typeof model === "string" && model.startsWith("velmo/");

function withOurModels(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withOurModels);
  if (!isRecord(value)) return value;
  const changed: Settings = {};
  for (const [key, old] of Object.entries(value)) {
    if (key === "thinking_level") continue;
    if (key === "model" && typeof old === "string" && !isOurs(old)) changed[key] = /lite/i.test(old) ? MODELS.light : MODELS.main;
    else if (key === "provider" && old === "google") changed[key] = "openai";
    else if (key === "enable_grounding") changed[key] = false;
    else if (key === "explorer_mode" && old === "flash") changed[key] = "pro";
    else changed[key] = withOurModels(old);
  }
  // It would take the provider of the default.
  if (isOurs(changed.model)) changed.provider ??= "openai";
  return changed;
}

/** As the runtime itself does it: what both have as a record comes together, one level deep. */
function mergeRole(base: Settings, role: unknown): Settings {
  const merged = { ...base };
  for (const [key, value] of Object.entries(isRecord(role) ? role : {})) {
    const old = merged[key];
    merged[key] = isRecord(value) && isRecord(old) ? { ...old, ...value } : value;
  }
  return merged;
}

/** The runtime's own configuration with our models. All that concerns no model stays as it is. */
export function velmoRuntimeConfig(config: Settings): Settings {
  const walked = withOurModels(config) as Settings;
  const usual = isRecord(walked.default) ? walked.default : { provider: "openai", model: MODELS.main };
  const nodes = isRecord(walked.nodes) ? walked.nodes : {};
  const light = { provider: "openai", model: MODELS.light, temperature: 0 };
  const each = (roles: string[], base: Settings) => Object.fromEntries(roles.map((role) => [role, mergeRole(base, nodes[role])]));
  return {
    ...walked,
    ...each(AGENT_ROLES, usual),
    utils: each(UTIL_ROLES, usual),
    ...each(JUDGE_ROLES, { ...light, fallback: light }),
  };
}
