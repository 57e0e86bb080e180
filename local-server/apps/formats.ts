import DOCUMENT_PAGE from "./formats/document/client.js?raw";
import DOCUMENT_MERGE from "./formats/document/merge.js?raw";
import DOCUMENT_SERVER from "./formats/document/server.js?raw";
import DOCUMENT_STYLE from "./formats/document/style.css?raw";

/** The finished apps for kinds of content, by the ids of the output formats. */
export const FORMAT_APPS: Partial<Record<string, { files: Record<string, string> }>> = {
  document: {
    files: {
      "server.js": DOCUMENT_SERVER,
      "client.js": DOCUMENT_PAGE,
      "merge.js": DOCUMENT_MERGE,
      "style.css": DOCUMENT_STYLE,
    },
  },
};
