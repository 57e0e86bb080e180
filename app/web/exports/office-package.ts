/*
 * Packs the parts of an Office document into a zip file. The caller supplies the document's own
 * parts and pictures; the package function adds the content types, the root relationships through
 * which a program finds the main document, and the title. The relationships builder is exported
 * too, because a part that refers to others needs its own relationships part, which the caller
 * passes in with the rest.
 */
import type { ImageAsset } from "./pictures.ts";
import { escapeXml, XML_DECLARATION } from "./xml.ts";
import { buildZip, type ZipEntry } from "./zip.ts";

const RELATIONSHIPS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
const CORE_TYPE = "application/vnd.openxmlformats-package.core-properties+xml";

export type Relationship = {
  /**
   * Must be unique within one relationships part, and is written without escaping.
   */
  id: string;
  /** Last part of the relationship type's URL: "image", "styles". */
  type: string;
  target: string;
  isExternal?: boolean;
};
/** XML part of the package. Relationship parts have no content type. */
type Part = { name: string; contentType?: string; data: ZipEntry["data"] };

/** Builds the XML with the relationships of a part. */
export function relationshipsXml(relationships: readonly Relationship[]): string {
  // A type with a colon is taken as a complete URL, while "image" is appended to the common
  // prefix. Only the target is escaped.
  const items = relationships.map(
    ({ id, type, target, isExternal }) =>
      `<Relationship Id="${id}" Type="${type.includes(":") ? type : `${RELATIONSHIPS}/${type}`}" Target="${escapeXml(target)}"${isExternal ? ' TargetMode="External"' : ""}/>`,
  );
  return `${XML_DECLARATION}<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${items.join("")}</Relationships>`;
}

function corePropertiesXml(title: string): string {
  return `${XML_DECLARATION}<cp:coreProperties xmlns:cp="http://schemas.openxmlformats.org/package/2006/metadata/core-properties" xmlns:dc="http://purl.org/dc/elements/1.1/" xmlns:dcterms="http://purl.org/dc/terms/" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance"><dc:title>${escapeXml(title)}</dc:title><dc:creator>Velmo</dc:creator></cp:coreProperties>`;
}

type Package = {
  title: string;
  /** The first part is the main document. */
  parts: readonly Part[];
  /**
   * The name is the full path in the zip file.
   */
  media?: readonly { name: string; image: ImageAsset }[];
};

/** Builds an Office file: adds the content types, relationships and properties that every file needs. */
export function buildPackage({ title, parts, media = [] }: Package): Promise<Uint8Array<ArrayBuffer>> {
  // Keyed by extension, so ten PNG pictures yield a single entry.
  const defaults = new Map([
    ["rels", "application/vnd.openxmlformats-package.relationships+xml"],
    ["xml", "application/xml"],
    ...media.map(({ image }) => [image.extension, image.contentType] as const),
  ]);
  // An override takes precedence over the default for its extension. Parts without a content type
  // rely on that default.
  const types = [
    ...[...defaults].map(([extension, type]) => `<Default Extension="${extension}" ContentType="${type}"/>`),
    ...[...parts, { name: "docProps/core.xml", contentType: CORE_TYPE }]
      .filter(({ contentType }) => contentType)
      .map(({ name, contentType }) => `<Override PartName="/${name}" ContentType="${contentType}"/>`),
  ];
  // Needs at least one part. Targets are relative to the root of the package.
  const roots = relationshipsXml([
    { id: "rId1", type: "officeDocument", target: parts[0]!.name },
    {
      id: "rId2",
      type: "http://schemas.openxmlformats.org/package/2006/relationships/metadata/core-properties",
      target: "docProps/core.xml",
    },
  ]);
  return buildZip([
    {
      name: "[Content_Types].xml",
      data: `${XML_DECLARATION}<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">${types.join("")}</Types>`,
    },
    { name: "_rels/.rels", data: roots },
    { name: "docProps/core.xml", data: corePropertiesXml(title) },
    ...parts,
    ...media.map(({ name, image }) => ({ name, data: image.bytes })),
  ]);
}
