/** What agents and apps do through a workspace's connections, and the hooks through which these wake an app. */
import type { RpcTarget } from "capnweb";
import type { MaybePromise } from "./maybe-promise.ts";

/** Acts of one kind on one connection, which a person can approve once for all times. */
export type ActionKind = { tag: string; label: string };
/** `by` names who said that it needs no question: it holds for as long as they may build in the workspace. */
export type ApprovedKind = { gatekeeperId: string; actionKind: ActionKind; by?: string };
export type ApprovableKind = ApprovedKind & { resourceTitle: string; vendorId?: string; alreadyEnabled: boolean };

/** An act on an outside resource that a person or a rule decides on, a resource that was read, or a hook that was bound. */
export type ActionRecord = {
  id: number;
  type: "action" | "observation" | "bindHook";
  state: "pending" | "approved" | "rejected";
  /** With "rejected": nobody decided. The agent was stopped, or the server ended. */
  interrupted?: boolean;
  description: {
    title: string;
    /** Markdown */
    description?: string;
    actionKind?: ActionKind;
    /** Its kind may be approved once for all times. */
    autoApprovable?: boolean;
    /** The agent waits for the decision. */
    awaitDecision?: boolean;
  };
  gatekeeperId?: string;
  resourceTitle?: string;
  resourceUrl?: string;
  createdAt: Date;
  appliedAt?: Date;
  /** Who decided. `autoApproved`: a rule of theirs did. */
  resolvedBy?: { id: string; name: string; autoApproved?: boolean };
  /** Missing for a hook that was deleted. */
  hookId?: string;
  enabled?: boolean;
};

/** Called by the server for as long as the subscription lives: every action there is, `ready`, then each change. */
export interface ActionsListener extends RpcTarget {
  entry(action: ActionRecord): MaybePromise<void>;
  ready(): MaybePromise<void>;
}

/** A connection that wakes an app when something happens there. */
export type HookRecord = {
  id: string;
  brimloId: number;
  gatekeeperId: string;
  enabled: boolean;
  description: { title: string; description?: string };
  resourceTitle?: string;
  /** What went wrong when it last woke the app. */
  problem?: string;
  /** Why it can't wake the app now, in a sentence for people. */
  obstacle?: string;
};
