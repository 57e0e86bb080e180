/*
 * Lists the services of the deployment and lets an admin switch each of them, and its resources,
 * on or off. Auto-provisioned services get a choice of three modes, the others a switch with their
 * resources below it. The rows share one `choices` object: it supplies the value to show and
 * whether a key is busy, and takes each new choice with a request to send, a settings update to
 * keep and a failure text. A service is keyed by its vendor id and a resource by vendor id plus
 * URL pattern, so their states stay apart.
 */
import type { AdminSettings, AmbientMode, ResourceVendor } from "../../../server-api/index.ts";
import { pluralize } from "../../common/pluralize.ts";
import { VendorLogoTile } from "../connections/logo-tile.tsx";
import { Pill, SegmentedControl, Switch } from "../ui/index.ts";
import { type Admin, useChoices } from "./use-admin.ts";

/**
 * The segments appear in this order. The hint of the current mode stands next to the control.
 */
const MODES: { value: AmbientMode; label: string; hint: string }[] = [
  { value: "disabled", label: "Disabled", hint: "Off for everyone" },
  { value: "optional", label: "Optional", hint: "Users can add it themselves" },
  { value: "enabled", label: "Enabled", hint: "On for everyone automatically" },
];
const FAILURE = "Update failed";

/**
 * Returns a function from settings to settings, for use as `keep`. `changes` receives the vendor
 * as it is when that function runs, not as it was when the row rendered, so nested lists can be
 * built from current data. Other vendors are passed on as the same objects, and an unknown id
 * changes none of them.
 */
const withVendor = (vendorId: string, changes: (vendor: ResourceVendor) => Partial<ResourceVendor>) => (now: AdminSettings) => ({
  ...now,
  resourceVendors: now.resourceVendors.map((vendor) =>
    vendor.vendorId === vendorId ? { ...vendor, ...changes(vendor) } : vendor,
  ),
});

/** Which external services, and which of their resources, people can connect. */
export function ConnectorsTab({ admin, settings, reload }: Admin) {
  // One instance for the whole tab, handed down to the rows, so each row has to use keys that no
  // other row uses.
  const choices = useChoices(reload);
  const { resourceVendors } = settings;
  return (
    <section className="ui-card mx-auto max-w-[1080px]">
      <header className="p-5">
        <h2 className="font-semibold">Connectors</h2>
        <p className="mt-1 text-small text-ink-soft">
          Turn connectors and resource types on or off for each service. Auto-provisioned connectors (like the Context Library)
          have three modes — disabled, optional, or enabled for everyone. Changes are soft: they don’t revoke access a workspace
          already holds.
        </p>
      </header>
      {!resourceVendors.length && (
        <p className="border-t border-line p-5 text-ink-soft">No configurable connectors are installed on this deployment.</p>
      )}
      {resourceVendors.map((vendor) => {
        // Both components take the same props, so they share one element below. If the flag of a
        // vendor changes, React mounts its row anew.
        const Block = vendor.autoProvisions ? AmbientConnector : Connector;
        return <Block key={vendor.vendorId} admin={admin} vendor={vendor} choices={choices} />;
      })}
    </section>
  );
}

type Props = { admin: Admin["admin"]; vendor: ResourceVendor; choices: ReturnType<typeof useChoices> };

/**
 * The content common to both kinds of row. `off` fades the logo and the name but keeps them
 * readable; a pill, if there is one, goes in as `children`.
 */
function Head({ vendor, off, children }: { vendor: ResourceVendor; off: boolean; children?: React.ReactNode }) {
  return (
    <>
      <span className={`flex-none ${off ? "opacity-50 grayscale" : ""}`}>
        <VendorLogoTile url={vendor.logo?.url} color={vendor.logo && "#5d5c57"} name={vendor.displayName} size={28} />
      </span>
      <strong className={`font-semibold ${off ? "text-ink-soft" : ""}`}>{vendor.displayName}</strong>
      {children}
    </>
  );
}

/**
 * Resources of an auto-provisioned vendor aren't listed; the mode applies to the vendor as a
 * whole.
 */
function AmbientConnector({ admin, vendor, choices }: Props) {
  const { vendorId, displayName } = vendor;
  // A vendor without a reported mode is shown as "optional". The key must be the same one passed
  // to `isBusy` and `choose`, or the control would neither show nor lock for its own change.
  const mode = choices.shown<AmbientMode>(vendorId, vendor.ambientMode ?? "optional");
  return (
    <div className="flex flex-wrap items-center gap-3 border-t border-line px-5 py-3">
      <Head vendor={vendor} off={mode === "disabled"}>
        <Pill>auto-provisioned</Pill>
      </Head>
      <span className="flex-1" />
      <span className="text-small text-ink-soft">{MODES.find(({ value }) => value === mode)?.hint}</span>
      <SegmentedControl
        label={`Who has ${displayName}`}
        value={mode}
        options={MODES.map(({ value, label }) => ({ value, label }))}
        disabled={choices.isBusy(vendorId)}
        onChange={(next) =>
          void choices.choose(vendorId, next, {
            // The same request that an ordinary connector sends, here with any of the three modes.
            // `keep` has to write `ambientMode`, because that is the field this row reads.
            send: () => admin.setGatekeeperMode(vendorId, next),
            keep: withVendor(vendorId, () => ({ ambientMode: next })),
            failure: FAILURE,
          })
        }
      />
    </div>
  );
}

function Connector({ admin, vendor, choices }: Props) {
  const { vendorId, displayName, resources } = vendor;
  // Held as a boolean, unlike the mode of an auto-provisioned vendor, though both use the vendor
  // id as their key.
  const on = choices.shown(vendorId, vendor.enabled);
  const offer = (enabled: boolean) =>
    void choices.choose(vendorId, enabled, {
      // The request takes a mode, not a boolean, so the switch is translated to one of the two
      // outer modes. "optional" is not sent from here.
      send: () => admin.setGatekeeperMode(vendorId, enabled ? "enabled" : "disabled"),
      keep: withVendor(vendorId, () => ({ enabled })),
      failure: FAILURE,
    });
  return (
    <div className="border-t border-line">
      <Line
        name={`Offer the ${displayName} connector`}
        checked={on}
        disabled={choices.isBusy(vendorId)}
        onChange={offer}
        className="px-5 py-3"
      >
        <span className="flex items-center gap-3">
          <Head vendor={vendor} off={!on}>
            {!on && <Pill>disabled</Pill>}
          </Head>
          <span className="flex-1" />
          <span className="text-small text-ink-soft">{on ? "Enabled" : "Off"}</span>
        </span>
      </Line>
      {!on && resources.length > 0 && (
        <p className="px-5 pb-3 pl-[60px] text-small text-ink-soft">
          {pluralize(resources.length, "resource")} hidden while disabled.
        </p>
      )}
      {on && (
        <ul className="pb-2">
          {resources.map(({ urlPattern, title, description, enabled }) => {
            const key = `${vendorId} ${urlPattern}`;
            const offered = choices.shown(key, enabled);
            return (
              <li key={urlPattern}>
                <Line
                  name={`Offer ${title}`}
                  checked={offered}
                  disabled={choices.isBusy(key)}
                  className="py-2 pr-5 pl-[60px]"
                  onChange={(next) =>
                    void choices.choose(key, next, {
                      // `keep` below rebuilds the resource list from the vendor it is given, so a
                      // neighbouring resource that was changed in the meantime keeps its new
                      // value.
                      send: () => admin.setResourceEnabled(vendorId, urlPattern, next),
                      keep: withVendor(vendorId, (now) => ({
                        resources: now.resources.map((item) =>
                          item.urlPattern === urlPattern ? { ...item, enabled: next } : item,
                        ),
                      })),
                      failure: FAILURE,
                    })
                  }
                >
                  {title}
                  <span className="block text-small text-ink-soft">{description}</span>
                </Line>
              </li>
            );
          })}
        </ul>
      )}
    </div>
  );
}

/** The whole row is the switch's `<label>`: a click anywhere toggles the switch once. */
function Line({
  name,
  className,
  children,
  onChange,
  ...state
}: {
  /**
   * Becomes the accessible name. Without it, the whole content of the row, including the
   * description, would be read out as the name of the switch.
   */
  name: string;
  checked: boolean;
  disabled: boolean;
  className: string;
  children: React.ReactNode;
  /**
   * Kept out of `state` because the switch expects it under another name. `state` then holds just
   * `checked` and `disabled`.
   */
  onChange: (on: boolean) => void;
}) {
  return (
    <Switch
      {...state}
      aria-label={name}
      label={children}
      className={`flex w-full flex-row-reverse items-center gap-3 hover:bg-sunken [&>span]:flex-1 ${className}`}
      onCheckedChange={onChange}
    />
  );
}
