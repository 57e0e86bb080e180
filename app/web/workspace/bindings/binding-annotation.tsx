import type { RpcStub } from "capnweb";
import type { BindingRecord, BlueprintAnnotation, Brimlo, GatekeeperCreationSpec } from "../../../../server-api/index.ts";
import { VendorLogoTile } from "../../connections/logo-tile.tsx";
import { Checkbox, TextArea, TextInput } from "../../ui/index.ts";

/** A connection of an app, and its description in templates. */
export type BindingAnnotationData = {
  bindingName: string;
  resourceTitle: string;
  vendorId: string;
  creationSpec: GatekeeperCreationSpec;
  annotation: BlueprintAnnotation;
};

/** Returns null if the app no longer has a binding of this name. */
export async function loadBindingAnnotation(
  brimlo: RpcStub<Brimlo>,
  { name, resourceTitle, vendorId }: Pick<BindingRecord, "name" | "resourceTitle" | "vendorId">,
): Promise<BindingAnnotationData | null> {
  const connection = await brimlo.getBinding(name);
  if (!connection) return null;
  try {
    const [creationSpec, stored] = await Promise.all([connection.getCreationSpec(), brimlo.getBlueprintAnnotation(name)]);
    const annotation = stored ?? { title: resourceTitle || name, description: "", suggestValue: false };
    return { bindingName: name, resourceTitle, vendorId, creationSpec, annotation };
  } finally {
    connection[Symbol.dispose]();
  }
}

const SUGGESTED = { gatekeeper: "resource", aiModel: "model", agentSpawner: "agent setup" };

export function suggestByDefaultLabel({ type }: GatekeeperCreationSpec, resourceTitle: string): string {
  if (type === "ambient") return "Suggest this by default";
  const title = resourceTitle.trim();
  return title ? `Suggest "${title}" by default` : `Suggest this ${SUGGESTED[type]} by default`;
}

type Props = {
  data: BindingAnnotationData;
  onChange: (annotation: BlueprintAnnotation) => void;
  autoFocusDescription?: boolean;
  /** Without a border. */
  flat?: boolean;
};

/** Editor for the title and description that a template shows for a connection. */
export function BindingAnnotationEditor({ data, onChange, autoFocusDescription, flat = false }: Props) {
  const { bindingName, resourceTitle, creationSpec, annotation } = data;
  const { title, description, suggestValue } = annotation;
  return (
    <div className={`grid grid-cols-[minmax(0,1fr)] gap-3 ${flat ? "" : "rounded-control border border-line p-3"}`}>
      <div className="flex items-center gap-3">
        <VendorLogoTile name={resourceTitle || bindingName} size={32} />
        <div className="grid min-w-0 flex-1 gap-1">
          <label htmlFor={`blueprint-binding-title-${bindingName}`} className="sr-only">
            Connection name
          </label>
          <TextInput
            id={`blueprint-binding-title-${bindingName}`}
            aria-label={`Name for ${bindingName}`}
            placeholder="Connection name"
            value={title}
            onChange={(event) => onChange({ ...annotation, title: event.target.value })}
          />
        </div>
      </div>
      <p className="truncate text-small text-ink-soft">
        Referenced in code as: <code className="font-mono">{bindingName}</code>
      </p>
      <TextArea
        id={`blueprint-binding-desc-${bindingName}`}
        aria-label={`Help text for ${title || resourceTitle || bindingName}`}
        placeholder="What should people connect here?"
        rows={2}
        className="resize-none"
        autoFocus={autoFocusDescription}
        value={description}
        onChange={(event) => onChange({ ...annotation, description: event.target.value })}
      />
      <Checkbox
        label={suggestByDefaultLabel(creationSpec, resourceTitle)}
        checked={suggestValue}
        onCheckedChange={(next) => onChange({ ...annotation, suggestValue: next })}
      />
    </div>
  );
}
