/** One frame of a page, by its address as the shell knows it. */
export class WebFrameMain {
  readonly frameId: string;
  readonly parent: WebFrameMain | null;
  url = "";

  constructor(frameId: string, parent: WebFrameMain | null) {
    this.frameId = frameId;
    this.parent = parent;
  }

  get top(): WebFrameMain {
    return this.parent?.top ?? this;
  }
}
