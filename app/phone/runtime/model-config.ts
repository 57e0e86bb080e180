/** Configures the mobile runtime to use the AI models of the person's account. */
import { isRecord } from "../../common/is-record.ts";

type Settings = Record<string, unknown>;

const RUNTIME_MODELS = { main: "velmo/pro-plus", light: "velmo/fast" };

// Role names of the runtime. Its short form (`default` and `nodes`) doesn't apply to `JUDGE_ROLES`, so all roles are written out.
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

/** Removes comments and trailing commas from JSON. */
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
    if (key === "model" && typeof old === "string" && !isOurs(old))
      changed[key] = /lite/i.test(old) ? RUNTIME_MODELS.light : RUNTIME_MODELS.main;
    else if (key === "provider" && old === "google") changed[key] = "openai";
    else if (key === "enable_grounding") changed[key] = false;
    else if (key === "explorer_mode" && old === "flash") changed[key] = "pro";
    else changed[key] = withOurModels(old);
  }
  // Otherwise the role would inherit the provider of the default settings.
  if (isOurs(changed.model)) changed.provider ??= "openai";
  return changed;
}

/** Merges settings as the runtime does: records are merged one level deep. */
function mergeRole(base: Settings, role: unknown): Settings {
  const merged = { ...base };
  for (const [key, value] of Object.entries(isRecord(role) ? role : {})) {
    const old = merged[key];
    merged[key] = isRecord(value) && isRecord(old) ? { ...old, ...value } : value;
  }
  return merged;
}

/** Returns the runtime's configuration with Velmo's models. Other settings stay unchanged. */
export function velmoRuntimeConfig(config: Settings): Settings {
  const walked = withOurModels(config) as Settings;
  const usual = isRecord(walked.default) ? walked.default : { provider: "openai", model: RUNTIME_MODELS.main };
  const nodes = isRecord(walked.nodes) ? walked.nodes : {};
  const light = { provider: "openai", model: RUNTIME_MODELS.light, temperature: 0 };
  const each = (roles: string[], base: Settings) => Object.fromEntries(roles.map((role) => [role, mergeRole(base, nodes[role])]));
  return {
    ...walked,
    ...each(AGENT_ROLES, usual),
    utils: each(UTIL_ROLES, usual),
    ...each(JUDGE_ROLES, { ...light, fallback: light }),
  };
}
