import { useEffect, useMemo, useState } from "react";
import type { AccountDescription } from "../../../server-api/index.ts";
import { howMany } from "../../common/how-many.ts";
import { accountLabel } from "../connections/connected-accounts.ts";
import { LogoTile } from "../connections/logo-tile.tsx";
import { Button, Dialog, Plug, ShieldCheck, Switch } from "../ui/index.ts";
import type { Connector } from "./directory.ts";

type Props = {
  connector: Connector;
  /** The account to manage; without one, the service is about to be connected. */
  account?: { description: AccountDescription; credentialsValid: boolean };
  busy: "connecting" | "disconnecting" | null;
  /** The resources for which access is being asked. */
  widening: readonly string[];
  onClose: () => void;
  /** Without patterns: all of its resources. */
  onConnect: (patterns?: string[]) => void;
  onWiden: (patterns: string[]) => void;
  onDisconnect: () => void;
};

/** Connects a service, or shows what an account of it may reach, widens that and ends it. Give it a key for each target. */
export function ConnectorAccountDialog(props: Props) {
  const { connector, account, busy, widening } = props;
  const { displayName: name, tagline, description, logo, color, autoProvisionsAccount } = connector.description;
  const granted = account?.description.grantedResourceUrlPatterns;
  const isGranted = (pattern: string) => !granted || granted.includes(pattern);
  const grantable = connector.supportedResources.filter((resource) => resource.grantable).map(({ urlPattern }) => urlPattern);
  const shown = connector.supportedResources.filter(
    (resource) => !account || !granted || resource.grantable || granted.includes(resource.urlPattern),
  );
  const initial = useMemo(
    () => (account ? grantable.filter(isGranted) : grantable),
    [account === undefined, grantable.join("\n"), granted?.join("\n")],
  );
  const [selected, setSelected] = useState<readonly string[]>(initial);
  useEffect(() => setSelected(initial), [initial]);
  const [confirming, setConfirming] = useState(false);
  const toAdd = account ? selected.filter((pattern) => !isGranted(pattern)) : [];
  const toggle = (pattern: string, on: boolean) =>
    setSelected((now) =>
      on ? [...now.filter((other) => other !== pattern), pattern] : now.filter((other) => other !== pattern),
    );

  const title = account ? name : `${autoProvisionsAccount ? "Add" : "Connect"} ${name}`;
  return (
    <Dialog
      open
      onOpenChange={props.onClose}
      dismissable={!busy}
      title={title}
      description={account ? <AccountState account={account} /> : tagline}
      tile={<LogoTile url={logo?.url} color={color} name={name} size={40} />}
      footer={
        account ? (
          <ManageButtons
            {...props}
            name={name}
            toAdd={toAdd}
            confirming={confirming}
            setConfirming={setConfirming}
            onReset={() => setSelected(initial)}
          />
        ) : (
          <ConnectButtons {...props} name={name} grantable={grantable} selected={selected} />
        )
      }
    >
      {description && <p className="text-ink-soft">{description}</p>}
      {shown.length > 0 && (
        <section>
          <h3 className="pb-1 font-medium">
            {!grantable.length ? "What this connector can do" : account ? "Resources" : "Resources to enable"}
          </h3>
          <ul>
            {shown.map((resource) => {
              const { urlPattern, icon } = resource;
              const pending = widening.includes(urlPattern);
              return (
                <li key={urlPattern} className="flex items-center gap-3 border-t border-line py-2.5 first:border-t-0">
                  <LogoTile url={icon?.url ?? logo?.url} color={icon ? "#f4f4f5" : color} sign={<Plug />} size={28} />
                  <span className="min-w-0 flex-1">
                    <span className="block font-medium">{resource.title}</span>
                    <span className="block text-small text-ink-soft">{resource.description}</span>
                  </span>
                  {resource.grantable && (
                    <Switch
                      aria-label={`${account ? "Grant" : "Enable"} ${resource.title}`}
                      checked={selected.includes(urlPattern) || pending}
                      disabled={account !== undefined && (isGranted(urlPattern) || pending)}
                      onCheckedChange={(on) => toggle(urlPattern, on)}
                    />
                  )}
                </li>
              );
            })}
          </ul>
        </section>
      )}
      {account ? (
        <p className="text-small text-ink-soft">
          This account can be used by apps you connect it to. Shared users must have the required permissions before they can
          access those connected resources.
        </p>
      ) : (
        !autoProvisionsAccount && (
          <p className="flex gap-2 text-small text-ink-soft">
            <ShieldCheck className="mt-px flex-none" />
            <span>
              <strong className="font-medium text-ink">Gatekeeper sits between {name} and your apps.</strong> Each app only sees
              the resources you connect. If the workspace is shared, Gatekeeper verifies other users have the required permissions
              before they can access those resources.
            </span>
          </p>
        )
      )}
    </Dialog>
  );
}

function AccountState({ account: { description, credentialsValid } }: { account: NonNullable<Props["account"]> }) {
  const { uniqueName } = description;
  return (
    <span className="flex items-center gap-2">
      <span className={`size-2 flex-none rounded-full ${credentialsValid ? "bg-good" : "bg-bad"}`} />
      <span className="min-w-0 truncate">
        {credentialsValid
          ? `${accountLabel(description)}${uniqueName ? ` / ${uniqueName}` : ""}`
          : "Credentials expired; reconnect from the Connectors page"}
      </span>
    </span>
  );
}

const Message = ({ children }: { children: React.ReactNode }) => (
  <p role="status" className="mr-auto self-center text-ink-soft">
    {children}
  </p>
);

function ConnectButtons({
  connector,
  name,
  grantable,
  selected,
  busy,
  onClose,
  onConnect,
}: Props & { name: string; grantable: readonly string[]; selected: readonly string[] }) {
  const nothing = grantable.length > 0 && !selected.length;
  const adds = connector.description.autoProvisionsAccount;
  return (
    <>
      {nothing && <Message>Select at least one resource to continue.</Message>}
      <Button disabled={busy !== null} onClick={onClose}>
        Cancel
      </Button>
      <Button
        variant="primary"
        disabled={busy !== null || nothing}
        onClick={() => onConnect(selected.length === grantable.length ? undefined : [...selected])}
      >
        {busy === "connecting" ? (adds ? "Adding..." : "Opening...") : adds ? `Add ${name}` : `Continue to ${name}`}
      </Button>
    </>
  );
}

function ManageButtons({
  name,
  toAdd,
  confirming,
  setConfirming,
  busy,
  widening,
  onClose,
  onReset,
  onWiden,
  onDisconnect,
}: Props & {
  name: string;
  toAdd: string[];
  confirming: boolean;
  setConfirming: (confirming: boolean) => void;
  onReset: () => void;
}) {
  if (confirming) {
    return (
      <>
        <Message>Disconnect {name}? Apps using this will lose access.</Message>
        <Button disabled={busy !== null} onClick={() => setConfirming(false)}>
          Cancel
        </Button>
        <Button variant="danger" disabled={busy !== null} onClick={onDisconnect}>
          {busy === "disconnecting" ? "Disconnecting..." : "Yes, disconnect"}
        </Button>
      </>
    );
  }
  if (toAdd.length) {
    const opening = widening.length > 0;
    return (
      <>
        <Message>{howMany(toAdd.length, "resource")} to add</Message>
        <Button disabled={opening} onClick={onReset}>
          Cancel
        </Button>
        <Button variant="primary" disabled={opening} onClick={() => onWiden(toAdd)}>
          {opening ? "Opening..." : `Continue to ${name}`}
        </Button>
      </>
    );
  }
  return (
    <>
      <Button className="mr-auto text-bad" variant="quiet" disabled={busy !== null} onClick={() => setConfirming(true)}>
        Disconnect
      </Button>
      <Button onClick={onClose}>Close</Button>
    </>
  );
}
