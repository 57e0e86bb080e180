type Mention<Description> = { position: number; length: number; description: Description };

/** A message as people read it: with names where "[0]", "[1]", … stand for the mentioned connections. */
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
