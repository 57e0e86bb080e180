import { getSiteOrigin } from "../foundation/downloads.ts";

/** Pages of the public website about the programme and the models. */
export const STARTUP_PROGRAM_URL = `${getSiteOrigin()}/startups`;
export const STARTUP_MODELS_URL = `${getSiteOrigin()}/models/`;

/** The URL of the API guide: the server's `docsUrl`, absolute or as a path of the public website. */
export const startupsDocsUrl = (docsUrl = "/startups/api-docs") => new URL(docsUrl, getSiteOrigin()).href;
export const STARTUP_API_DOCS_URL = startupsDocsUrl();

/** The API's base URL, shown to founders without access. With access, the server returns it. */
export const STARTUP_API_PREVIEW_BASE_URL = (import.meta.env.VITE_STARTUP_API_URL ?? "").trim() || `${getSiteOrigin()}/v1`;
