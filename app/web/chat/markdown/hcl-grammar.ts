/*
 * Defines how highlight.js colors HCL: comments, numbers, strings with templates, attribute names
 * and block headers.
 */
import type { LanguageFn } from "highlight.js";

/** highlight.js grammar for HCL, the Terraform language. */
const hcl: LanguageFn = (hljs) => {
  const template = { className: "subst", begin: /\$\{/, end: /\}/, contains: [hljs.NUMBER_MODE] };
  // An attribute name needs a single `=` after it, so `a = 1` matches and `a == 1` doesn't. In
  // `resource "a" "b" {`, `resource` is colored as a keyword.
  return {
    name: "HCL",
    keywords: { keyword: "for in if else endif endfor", literal: "true false null" },
    contains: [
      hljs.HASH_COMMENT_MODE,
      hljs.C_LINE_COMMENT_MODE,
      hljs.C_BLOCK_COMMENT_MODE,
      hljs.NUMBER_MODE,
      { className: "string", begin: /"/, end: /"/, contains: [hljs.BACKSLASH_ESCAPE, template] },
      { className: "string", begin: /<<-?(\w+)$/, end: /^\s*\w+$/ },
      { className: "attr", begin: /[\w-]+(?=\s*=(?!=))/ },
      { className: "keyword", begin: /^\s*[\w-]+(?=(\s+("[^"\n]*"|[\w-]+))*\s*\{)/ },
    ],
  };
};
export default hcl;
