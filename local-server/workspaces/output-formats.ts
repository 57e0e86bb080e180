import { STARTER_OUTPUT_FORMATS } from "../../app/common/starter-formats.ts";
import type { AdminFormatEntry, FormatChanges, OutputFormat, OutputKind, OutputName } from "../../server-api/index.ts";
import { FORMAT_APPS } from "../apps/formats.ts";
import { PublicError } from "../public-error.ts";
import type { createSettings, KeptFormat } from "../settings.ts";

/**
 * The format for websites written by an agent. The id "site" is already used for published folders, whose apps serve requests differently.
 */
const WRITTEN_SITE = {
  id: "website",
  description: "A website that you write yourself: it begins without code, and the person finds it among their websites",
};
const MAX_NAMED = 60;
const MAX_HINTED = 500;
const PARTS = ["noun", "plural", "icon"] as const;

/** The output kind stored with an app: JSON, or only the id of a built-in kind. */
export function keptKind(kept: string | null): OutputKind | undefined {
  if (kept?.startsWith("{")) return JSON.parse(kept);
  return [...STARTER_OUTPUT_FORMATS.values()].find(({ id }) => id === kept);
}
/** Whether all servers have this kind of output and treat its apps in the same way. */
export const isKnownKind = (id: string) =>
  id === WRITTEN_SITE.id || [...STARTER_OUTPUT_FORMATS.values()].some((kind) => kind.id === id);
export const nameOfKind = ({ noun, plural, icon }: OutputKind): OutputName => ({ noun, plural, icon });

/** The parts of a blueprint that an output format needs. */
export type FormatTemplate = {
  title: string;
  description: string;
  declared?: OutputName;
  /** The id of the apps' output kind. */
  kind?: string;
  /** Whether a new app needs a connection before it works. */
  requiresSetup: boolean;
  files: Record<string, string>;
};
type Collaborators = {
  settings: ReturnType<typeof createSettings>;
  /** Returns null if the blueprint was deleted. */
  templateOf: (blueprintId: string) => FormatTemplate | null;
};
export type Formats = ReturnType<typeof createFormats>;

/** Output formats that a message can request: the built-in ones, and blueprints that administrators add. */
export function createFormats({ settings, templateOf }: Collaborators) {
  /** All formats in their display order. Those that aren't in the settings yet come last. */
  function kept(): KeptFormat[] {
    const { formats } = settings();
    const named = new Set(formats.map(({ blueprintId }) => blueprintId));
    return [
      ...formats,
      ...[...STARTER_OUTPUT_FORMATS.keys()].filter((id) => !named.has(id)).map((blueprintId) => ({ blueprintId })),
    ];
  }
  function describe({ blueprintId, enabled = true, overrides = {}, agentHint = "" }: KeptFormat): AdminFormatEntry {
    const kind = STARTER_OUTPUT_FORMATS.get(blueprintId);
    const template = kind ? null : templateOf(blueprintId);
    const declared = kind ? nameOfKind(kind) : template?.declared;
    const noun = overrides.noun ?? declared?.noun;
    return {
      blueprintId,
      enabled,
      output: noun
        ? {
            noun,
            plural: overrides.plural ?? (overrides.noun ? `${noun}s` : declared!.plural),
            icon: overrides.icon ?? declared?.icon ?? "appWindow",
          }
        : null,
      missing: !kind && !template,
      bundled: kind !== undefined,
      blueprintTitle: kind?.noun ?? template?.title ?? "",
      blueprintDescription: template?.description ?? "",
      ...(declared && { declared }),
      overrides,
      agentHint,
    };
  }
  function offered(): (OutputFormat & Pick<AdminFormatEntry, "agentHint">)[] {
    return kept().flatMap((format) => {
      const { blueprintId, enabled, output, missing, blueprintDescription: description, agentHint } = describe(format);
      if (!enabled || !output || missing) return [];
      const kind = { id: STARTER_OUTPUT_FORMATS.get(blueprintId)?.id ?? blueprintId, ...output };
      const requiresSetup = templateOf(blueprintId)?.requiresSetup ?? false;
      return [{ blueprintId, requiresSetup, ...(description && { description }), output: kind, agentHint }];
    });
  }
  /** The formats from which an agent can create an app. Each has the id that the agent uses. */
  function made() {
    const formats = offered().map(({ output, ...format }) => {
      if (output.id !== "site") return { ...format, output };
      const { id, description } = WRITTEN_SITE;
      return { ...format, description, output: { ...output, id } };
    });
    return formats.filter(
      ({ blueprintId, requiresSetup, output }) =>
        !requiresSetup && (!STARTER_OUTPUT_FORMATS.has(blueprintId) || FORMAT_APPS[output.id]),
    );
  }
  function change(blueprintId: unknown, next: (format: KeptFormat) => KeptFormat) {
    const formats = kept();
    const at = formats.findIndex((format) => format.blueprintId === blueprintId);
    if (at < 0) throw new PublicError("This format isn’t in the list any more.");
    settings.change({ formats: formats.with(at, next(formats[at]!)) });
  }

  return {
    list: (): OutputFormat[] => offered().map(({ agentHint: _, ...format }) => format),
    /** The formats as described to the agent. */
    catalog: () =>
      made().map(({ output, description, agentHint }) => ({
        id: output.id,
        about: `${[`“${output.noun}” — a standard format on this deployment`, agentHint].filter(Boolean).join(" -- ")}${description ? `. ${description}` : ""}`,
      })),
    /** The files and kind of the format that an agent names. Null if it doesn't exist. */
    open(id: unknown): { output: OutputKind; files: Record<string, string> } | null {
      const format = made().find(({ output }) => output.id === id);
      if (!format) return null;
      const files = FORMAT_APPS[format.output.id]?.files ?? templateOf(format.blueprintId)!.files;
      return { output: format.output, files };
    },

    /** The output kind of a published app that has no kind. */
    website(): OutputKind {
      const { output } = describe(kept().find(({ blueprintId }) => blueprintId === "format.site")!);
      return { id: WRITTEN_SITE.id, ...output! };
    },

    entries: (): AdminFormatEntry[] => kept().map(describe),
    promote(blueprintId: unknown) {
      const id = String(blueprintId);
      const template = templateOf(id);
      if (!template) throw new PublicError("This template doesn’t exist any more.");
      if (template.kind === "site") throw new PublicError("This website comes from a folder, so it can’t be a standard format.");
      const formats = kept();
      if (formats.some((format) => format.blueprintId === id))
        throw new PublicError("This template is a standard format already.");
      settings.change({ formats: [...formats, { blueprintId: id }] });
    },
    update(blueprintId: unknown, { enabled, overrides, agentHint }: FormatChanges) {
      change(blueprintId, (format) => {
        const names = { ...format.overrides };
        for (const part of PARTS) {
          const given = overrides?.[part];
          if (given === undefined) continue;
          const name = given === null ? "" : String(given).trim().slice(0, MAX_NAMED);
          if (name) names[part] = name;
          else delete names[part];
        }
        return {
          ...format,
          overrides: names,
          ...(enabled !== undefined && { enabled: enabled === true }),
          ...(agentHint !== undefined && { agentHint: String(agentHint).trim().slice(0, MAX_HINTED) }),
        };
      });
    },
    remove(blueprintId: unknown) {
      if (STARTER_OUTPUT_FORMATS.has(String(blueprintId)))
        throw new PublicError("This format comes with the server. Switch it off instead.");
      // Succeeds also if the format is already removed, for example after a double click.
      settings.change({ formats: kept().filter((format) => format.blueprintId !== blueprintId) });
    },
    /** Sorts the formats. Ids that are missing from the list go last: another administrator may have added them in the meantime. */
    order(blueprintIds: unknown) {
      if (!Array.isArray(blueprintIds)) throw new PublicError("Name the formats in their order.");
      const place = (id: string) => (blueprintIds.includes(id) ? blueprintIds.indexOf(id) : blueprintIds.length);
      settings.change({ formats: kept().toSorted((a, b) => place(a.blueprintId) - place(b.blueprintId)) });
    },
  };
}
