/*
 * These tests pin down the rules that live speech follows: how a growing answer is cut into spoken
 * chunks, when heard words count as an interruption, and which voice is chosen.
 */
import { expect, test } from "vitest";
import { chooseLiveVoice, isInterruption, nextSpokenChunk } from "./speech-chunks.ts";

test("a growing answer is spoken in complete sentences, with a short text in place of code", () => {
  // The colon in the web address ends no sentence, because no whitespace follows it.
  const answer = "One. Two\n```js\na. b. c\n``` see https://a.example/b and [this](https://c.example) **now**";
  const spoken: string[] = [];
  let end = 0;
  // Feeds the answer one character at a time, as streaming would, and resumes at the last returned
  // end. "One." is only spoken at length 5, when the space after it arrives.
  for (let length = 1; length <= answer.length; length++) {
    const chunk = nextSpokenChunk(answer.slice(0, length), end, length === answer.length);
    end = chunk?.end ?? end;
    if (chunk?.text) spoken.push(chunk.text);
  }
  expect(spoken).toEqual(["One.", "Two", "(code shown on screen)", "see a link and this now"]);
});

// In the third case one of three words, "a", is an echo: 1 is below 3 × 0.6 = 1.8, so it
// interrupts.
test.each([
  ["stop", "it goes on", false],
  ["it goes", "It goes on.", false],
  ["wait a moment", "It goes on for a while.", true],
  ["土曜日は空いていますか", "はい", true],
])("%j while Velmo says %j", (heard, spoken, interrupts) => expect(isInterruption(heard, spoken)).toBe(interrupts));

test("the selected voice is used, else the best one for the language", () => {
  const voice = (name: string, lang: string) => ({ name, lang, voiceURI: name });
  const voices = [voice("Hans", "de-DE"), voice("Ann", "en-US"), voice("Kate Natural", "en-GB"), voice("Eve Neural", "en-US")];
  const chosen = (uri: string | null, language: string) => chooseLiveVoice(voices, uri, language)?.name;
  // "Eve Neural" scores 2 for its name and 1 for the exact language. For en-AU, Kate and Eve tie
  // at 2, and the stable sort keeps Kate first.
  expect([chosen("Hans", "en-US"), chosen("gone", "en-US"), chosen(null, "en-AU"), chosen(null, "fr-FR")]).toEqual([
    "Hans",
    "Eve Neural",
    "Kate Natural",
    undefined,
  ]);
});
