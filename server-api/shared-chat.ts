/** A read-only copy of a chat. Everybody with the link can read it. */
export type SharedChat = {
  /** May be empty. */
  title: string;
  sharedAt: Date;
  /** The oldest messages were omitted. */
  truncated: boolean;
  messages: SharedMessage[];
};
export type SharedMessage = {
  /** "user" for messages of a person. All other values are the agent, whose text is Markdown. */
  from: string;
  text: string;
  attachmentsLeftOut?: number;
};

/** The link to a chat's read-only copy: `/share/` and the token. */
export type ChatShare = { token: string; sharedAt: Date };

export type ChatSharing = {
  /** The link to the chat's read-only copy. Null if the chat isn't shared. */
  link: ChatShare | null;
  /** Titles of the connections from which the chat may contain data. */
  sources: string[];
  /** Whether this person may create the link. */
  mayShare: boolean;
};
