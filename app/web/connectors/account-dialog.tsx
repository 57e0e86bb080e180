/*
 * Renders one dialog with two modes, chosen by whether an account is passed: connecting a service
 * with a chosen set of resources, or managing an existing account. The dialog component owns the
 * switch selection, while the busy state, the pending patterns and the actions come from the
 * shared `controls` object. Switches change only the local selection; nothing is requested until a
 * footer button hands patterns to the controls. Both footers work from that selection, so it must
 * hold grantable patterns only, without duplicates.
 */
import { useEffect, useMemo, useState } from "react";
import { pluralize } from "../../common/pluralize.ts";
import { accountLabel, type ConnectedAccount } from "../connections/connected-accounts.ts";
import { VendorLogoTile } from "../connections/logo-tile.tsx";
import { Button, Dialog, Plug, ShieldCheck, Switch } from "../ui/index.ts";
import type { Connector } from "./directory.ts";
import type { ConnectorControls } from "./use-connectors.ts";

type Props = {
  connector: Connector;
  /** The account to manage. Without it, the dialog connects a new account. */
  account?: ConnectedAccount;
  controls: ConnectorControls;
};

/** Connects a service, or manages one of its accounts: shows its resources, requests more of them, disconnects. Use a `key` per target. */
export function ConnectorAccountDialog({ connector, account, controls }: Props) {
  const { busy, widening } = controls;
  const { displayName: name, tagline, description, logo, color, autoProvisionsAccount } = connector.description;
  // An account without a list of granted patterns counts as having them all: `isGranted` is then
  // true for every pattern, so its switches are on and locked, and nothing can be added. The
  // result is the same when there is no account, so code for a new connection must check `account`
  // first.
  const granted = account?.accountDescription.grantedResourceUrlPatterns;
  const isGranted = (pattern: string) => !granted || granted.includes(pattern);
  const grantable = connector.supportedResources.filter((resource) => resource.grantable).map(({ urlPattern }) => urlPattern);
  // A new connection lists everything that the service supports. For an account with a list of
  // grants, resources that are neither grantable nor already granted are hidden.
  const shown = connector.supportedResources.filter(
    (resource) => !account || !granted || resource.grantable || granted.includes(resource.urlPattern),
  );
  // `grantable` is a new array on every render, so the dependencies compare joined contents
  // instead of identity. With the arrays themselves, `initial` would change on every render, and
  // the effect below would set the state and render again without end. Switching between two
  // accounts with equal grants does not recompute this; the `key` per target covers that case.
  const initial = useMemo(
    () => (account ? grantable.filter(isGranted) : grantable),
    [account === undefined, grantable.join("\n"), granted?.join("\n")],
  );
  const [selected, setSelected] = useState<readonly string[]>(initial);
  // If the grants change while the dialog is open, the switches start again from the new grants,
  // and choices that were not sent are dropped.
  useEffect(() => setSelected(initial), [initial]);
  // With A, B and C grantable and A granted, `selected` starts as [A]. Switching on B makes it [A,
  // B], so only [B] is requested. For a new connection this stays empty, because the connect
  // footer uses `selected` directly.
  const toAdd = account ? selected.filter((pattern) => !isGranted(pattern)) : [];
  // Removes the pattern before appending it, so that it can't occur twice; `ConnectButtons`
  // compares lengths and would miscount otherwise. The updater form works on the latest state even
  // if two switches change before the next render.
  const toggle = (pattern: string, on: boolean) =>
    setSelected((now) =>
      on ? [...now.filter((other) => other !== pattern), pattern] : now.filter((other) => other !== pattern),
    );

  const title = account ? name : `${autoProvisionsAccount ? "Add" : "Connect"} ${name}`;
  return (
    <Dialog
      open
      onOpenChange={controls.close}
      dismissable={!busy}
      title={title}
      description={account ? <AccountState account={account} /> : tagline}
      tile={<VendorLogoTile url={logo?.url} color={color} name={name} size={40} />}
      footer={
        account ? (
          <ManageButtons
            controls={controls}
            accountId={account.id}
            name={name}
            toAdd={toAdd}
            onReset={() => setSelected(initial)}
          />
        ) : (
          <ConnectButtons connector={connector} controls={controls} grantable={grantable} selected={selected} />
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
              // In an account, a pattern that was requested but is not granted yet shows as on and
              // is locked, whatever the selection says.
              const pending = widening.includes(urlPattern);
              return (
                <li key={urlPattern} className="flex items-center gap-3 border-t border-line py-2.5 first:border-t-0">
                  <VendorLogoTile url={icon?.url ?? logo?.url} color={icon ? "#f4f4f5" : color} sign={<Plug />} size={28} />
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

/**
 * Expired credentials replace the account's label with the hint to reconnect, so the label is
 * shown only while the credentials are valid.
 */
function AccountState({ account: { accountDescription: description, credentialsValid } }: { account: ConnectedAccount }) {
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

type ConnectProps = Omit<Props, "account"> & { grantable: readonly string[]; selected: readonly string[] };
function ConnectButtons({ connector, controls: { busy, close, connect }, grantable, selected }: ConnectProps) {
  const { displayName: name, autoProvisionsAccount: adds } = connector.description;
  // A service without grantable resources offers no choice, so an empty selection must not block
  // it. The length comparison below relies on `selected` being a subset of `grantable` without
  // duplicates: 3 of 3 passes `undefined`, 2 of 3 passes those two patterns, and 0 of 0 passes
  // `undefined` as well.
  const nothing = grantable.length > 0 && !selected.length;
  // `undefined` requests all resources of the service.
  const patterns = selected.length === grantable.length ? undefined : [...selected];
  return (
    <>
      {nothing && <Message>Select at least one resource to continue.</Message>}
      <Button disabled={busy !== null} onClick={close}>
        Cancel
      </Button>
      <Button variant="primary" disabled={busy !== null || nothing} onClick={() => void connect(connector, patterns)}>
        {busy === "connecting" ? (adds ? "Adding..." : "Opening...") : adds ? `Add ${name}` : `Continue to ${name}`}
      </Button>
    </>
  );
}

type ManageProps = {
  controls: ConnectorControls;
  accountId: string;
  name: string;
  toAdd: string[];
  onReset: () => void;
};
/**
 * The order of the checks decides which footer appears: an open disconnect confirmation wins over
 * resources to add, and those win over the normal buttons. Disconnecting therefore can't be
 * started while additions are selected, but a confirmation that is already open stays if a switch
 * is turned on.
 */
function ManageButtons({ controls, accountId, name, toAdd, onReset }: ManageProps) {
  const { busy, widening } = controls;
  const [confirming, setConfirming] = useState(false);
  if (confirming) {
    return (
      <>
        <Message>Disconnect {name}? Apps using this will lose access.</Message>
        <Button disabled={busy !== null} onClick={() => setConfirming(false)}>
          Cancel
        </Button>
        <Button variant="danger" disabled={busy !== null} onClick={() => void controls.disconnect(accountId)}>
          {busy === "disconnecting" ? "Disconnecting..." : "Yes, disconnect"}
        </Button>
      </>
    );
  }
  // Cancel restores the initial selection, which empties `toAdd` and so brings back the normal
  // buttons.
  if (toAdd.length) {
    // These buttons are locked by `widening` instead of `busy`: while a requested pattern is
    // pending, the request can't be sent again or reset.
    const opening = widening.length > 0;
    return (
      <>
        <Message>{pluralize(toAdd.length, "resource")} to add</Message>
        <Button disabled={opening} onClick={onReset}>
          Cancel
        </Button>
        <Button variant="primary" disabled={opening} onClick={() => void controls.widen(accountId, toAdd)}>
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
      <Button onClick={controls.close}>Close</Button>
    </>
  );
}
