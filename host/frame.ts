/** What a frame needs of its page. */
type FramePage = {
  readonly frameTree: ReadonlyMap<string, WebFrameMain>;
  runIn: (frameId: string, world: string, code: string, userGesture: boolean) => Promise<unknown>;
};

/** One frame of a page, by its address as the shell knows it. */
export class WebFrameMain {
  readonly #page: FramePage;
  readonly frameId: string;
  readonly parent: WebFrameMain | null;
  url = "";

  constructor(page: FramePage, frameId: string, parent: WebFrameMain | null) {
    this.#page = page;
    this.frameId = frameId;
    this.parent = parent;
  }

  get top(): WebFrameMain {
    return this.parent?.top ?? this;
  }

  get frames(): WebFrameMain[] {
    return [...this.#page.frameTree.values()].filter((frame) => frame.parent === this);
  }

  get framesInSubtree(): WebFrameMain[] {
    return [this, ...this.frames.flatMap((frame) => frame.framesInSubtree)];
  }

  executeJavaScript(code: string, userGesture = false) {
    return this.#page.runIn(this.frameId, "", code, userGesture);
  }
}
