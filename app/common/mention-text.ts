type Mention<Description> = { position: number; length: number; description: Description };

/** Returns the message for display: placeholders such as "[0]" are replaced by the names of the mentioned connections. */
export function mentionsToText<Description extends { title: string }>(
  message: string,
  capsules: readonly Mention<Description>[] | null = [],
  nameOf = ({ title }: Description) => title,
): string {
  let text = message;
  for (const { position, length, description } of [...(capsules ?? [])].sort((a, b) => b.position - a.position))
    text = text.slice(0, position) + nameOf(description) + text.slice(position + length);
  return text;
}
