/** A frame of a page, with its original URL. */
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
