import { RpcTarget } from "capnweb";
import type { AdminApi } from "../../server-api/index.ts";
import { Refusal } from "../refusal.ts";
import type { Services } from "../services.ts";

/** What the people who run the server do, for as long as one of them is signed in. */
export class AdminTarget extends RpcTarget implements AdminApi {
  #services: Services;
  #isAdmin: () => boolean;
  constructor(services: Services, isAdmin: () => boolean) {
    super();
    this.#services = services;
    this.#isAdmin = isAdmin;
  }
  get #open(): Services {
    if (!this.#isAdmin()) throw new Refusal("Only administrators can do that.");
    return this.#services;
  }

  isBlueprintFeatured(id: string) {
    return this.#open.blueprints.isFeatured(id);
  }
  setBlueprintFeatured(id: string, featured: boolean) {
    this.#open.blueprints.feature(id, featured);
  }
}
