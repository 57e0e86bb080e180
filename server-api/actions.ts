/** Actions: what agents and apps do through a workspace's connections. Hooks: events of a connection that call an app. */
import type { RpcTarget } from "capnweb";
import type { MaybePromise } from "./maybe-promise.ts";

/** A kind of action on a connection. The person can approve all future actions of a kind at once. */
export type ActionKind = { tag: string; label: string };
/** `by` is the name of the person who approved it. The approval ends when they lose the "build" role. */
export type ApprovedKind = { gatekeeperId: string; actionKind: ActionKind; by?: string };
export type ApprovableKind = ApprovedKind & { resourceTitle: string; vendorId?: string; alreadyEnabled: boolean };

/** An "action" changes an external resource and needs approval. An "observation" was a read. "bindHook" connects a hook to an app. */
export type ActionRecord = {
  id: number;
  type: "action" | "observation" | "bindHook";
  state: "pending" | "approved" | "rejected";
  /** Only with "rejected": the agent was stopped or the server ended before the person decided. */
  interrupted?: boolean;
  description: {
    title: string;
    description?: string;
    actionKind?: ActionKind;
    /** The person can approve all future actions of this kind. */
    autoApprovable?: boolean;
    /** The agent waits for the decision. */
    awaitDecision?: boolean;
  };
  gatekeeperId?: string;
  resourceTitle?: string;
  resourceUrl?: string;
  createdAt: Date;
  appliedAt?: Date;
  /** The person who decided. `autoApproved`: by an earlier approval of this kind of action. */
  resolvedBy?: { id: string; name: string; autoApproved?: boolean };
  /** Missing if the hook was deleted. */
  hookId?: string;
  enabled?: boolean;
};

/** Receives all existing actions, then `ready`, then each change. */
export interface ActionsListener extends RpcTarget {
  entry(action: ActionRecord): MaybePromise<void>;
  ready(): MaybePromise<void>;
}

export type HookRecord = {
  id: string;
  brimloId: number;
  gatekeeperId: string;
  enabled: boolean;
  description: { title: string; description?: string };
  resourceTitle?: string;
  /** Error of the hook's last call to the app. */
  problem?: string;
  /** Sentence for the person: why the hook can't call the app now. */
  obstacle?: string;
};
