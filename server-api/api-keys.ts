/** A key with which the person's own programs call the models at the account's cost. */
export type ApiKey = {
  id: string;
  name: string;
  /** Its first and last characters. */
  maskedKey: string;
  createdAt: number;
  lastUsedAt?: number;
};
