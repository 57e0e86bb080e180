export const QUICKSTART_LANGUAGES = [
  { id: "curl", label: "curl", grammar: "bash" },
  { id: "javascript", label: "JavaScript", grammar: "javascript" },
  { id: "python", label: "Python", grammar: "python" },
] as const;
export type QuickstartLanguage = (typeof QUICKSTART_LANGUAGES)[number]["id"];

/** Returns a complete program that calls the API with the key from `VELMO_API_KEY`. */
export function buildQuickstartSample(language: QuickstartLanguage, baseUrl: string): string {
  const address = `${baseUrl.replace(/\/$/, "")}/chat/completions`;
  if (language === "curl")
    return `curl ${address} \\
  -H "Authorization: Bearer $VELMO_API_KEY" \\
  -H "Content-Type: application/json" \\
  -d '{"model": "velmo", "messages": [{"role": "user", "content": "Hello"}]}'`;
  if (language === "javascript")
    return `fetch("${address}", {
  method: "POST",
  headers: {
    Authorization: \`Bearer \${process.env.VELMO_API_KEY}\`,
    "Content-Type": "application/json",
  },
  body: JSON.stringify({
    model: "velmo",
    messages: [{ role: "user", content: "Hello" }],
  }),
})
  .then((response) => response.json())
  .then((answer) => console.log(JSON.stringify(answer, null, 2)));`;
  return `import os
import requests

response = requests.post(
    "${address}",
    headers={"Authorization": f"Bearer {os.environ['VELMO_API_KEY']}"},
    json={"model": "velmo", "messages": [{"role": "user", "content": "Hello"}]},
)
print(response.json())`;
}
