import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { PublicError } from "../public-error.ts";

/** Encodes JPEG frames as an MP4 file with ffmpeg. `end` returns the file. Always dispose of the result. */
export async function createVideoEncoder(framesASecond: number) {
  const folder = await mkdtemp(join(tmpdir(), "velmo-film-"));
  const file = join(folder, "film.mp4");
  const input = ["-f", "image2pipe", "-framerate", String(framesASecond), "-c:v", "mjpeg", "-i", "pipe:0"];
  const output = ["-c:v", "libx264", "-preset", "veryfast", "-crf", "20", "-pix_fmt", "yuv420p", "-movflags", "+faststart", file];
  const program = spawn("ffmpeg", ["-hide_banner", "-loglevel", "error", "-y", ...input, ...output], {
    stdio: ["pipe", "ignore", "pipe"],
  });
  let complaint = "";
  program.stderr.setEncoding("utf8").on("data", (text: string) => {
    complaint = (complaint + text).slice(-2_000);
  });
  // Ignore EPIPE if ffmpeg ends early: its exit code and stderr are checked below.
  program.stdin.on("error", () => {});
  const ended = new Promise<number | null>((resolve) => program.once("close", resolve));
  const remove = () => rm(folder, { recursive: true, force: true });
  try {
    await once(program, "spawn");
  } catch {
    await remove();
    throw new PublicError("Videos are made with ffmpeg, which isn’t installed here. Install it, then try again.");
  }
  return {
    async add(picture: Uint8Array) {
      // Backpressure: wait until ffmpeg has read the image.
      if (!program.stdin.write(picture)) await Promise.race([once(program.stdin, "drain"), ended]);
      if (program.exitCode !== null) throw new Error(`ffmpeg: ${complaint}`);
    },
    async end(): Promise<Uint8Array> {
      program.stdin.end();
      if ((await ended) !== 0) throw new Error(`ffmpeg: ${complaint}`);
      return readFile(file);
    },
    async [Symbol.asyncDispose]() {
      program.kill("SIGKILL");
      await ended;
      await remove();
    },
  };
}
