import { getSiteOrigin } from "../foundation/downloads.ts";

/** What the public site says of the programme, its API and the models. */
export const STARTUP_PROGRAM_URL = `${getSiteOrigin()}/startups`;
export const STARTUP_MODELS_URL = `${getSiteOrigin()}/models/`;

/** The API's guide, where the server says that it is, as an address or as a path of the site. */
export const startupsDocsUrl = (docsUrl = "/startups/api-docs") => new URL(docsUrl, getSiteOrigin()).href;
export const STARTUP_API_DOCS_URL = startupsDocsUrl();

/** Where the API answers, for those who have no access yet that says so. */
export const STARTUP_API_PREVIEW_BASE_URL = (import.meta.env.VITE_STARTUP_API_URL ?? "").trim() || `${getSiteOrigin()}/v1`;
