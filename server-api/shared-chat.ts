/** A read-only copy of a chat, for anybody who has its link. */
export type SharedChat = {
  /** May be empty. */
  title: string;
  sharedAt: Date;
  /** Its earliest messages are left out. */
  truncated: boolean;
  messages: SharedMessage[];
};
export type SharedMessage = {
  /** "user" for a person's words; all else is the agent's, in markdown. */
  from: string;
  text: string;
  attachmentsLeftOut?: number;
};
