import { simpleMode } from "@codemirror/legacy-modes/mode/simple-mode";

/** Syntax highlighting for GraphQL queries and schemas. */
export const graphql = simpleMode({
  start: [
    { regex: /"""/, token: "string", push: "text" },
    { regex: /"(?:[^"\\]|\\.)*"?/, token: "string" },
    { regex: /#.*/, token: "comment" },
    { regex: /\$\w+/, token: "variable" },
    { regex: /@\w+/, token: "meta" },
    { regex: /-?\d+(?:\.\d+)?(?:[eE][+-]?\d+)?/, token: "number" },
    { regex: /(?:true|false|null)\b/, token: "atom" },
    {
      regex:
        /(?:query|mutation|subscription|fragment|on|schema|scalar|type|interface|union|enum|input|extend|directive|implements|repeatable)\b(?!\s*[:(])/,
      token: "keyword",
    },
    { regex: /[A-Z]\w*/, token: "type" },
    { regex: /[a-z_]\w*/i, token: "property" },
  ],
  text: [
    { regex: /.*?"""/, token: "string", pop: true },
    { regex: /.*/, token: "string" },
  ],
  languageData: { commentTokens: { line: "#" } },
});
