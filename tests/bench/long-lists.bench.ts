import { test } from "vitest";
import { userList } from "../../app/web/admin/user-list.ts";
import type { AdminUser } from "../../server-api/index.ts";
import { compare } from "../benchmark.ts";

const PLANS = ["Free", "Free", "Free", "Starter", "Pro", "Studio"];
const people = Array.from({ length: 20_000 }, (_, at): AdminUser => {
  const username = `person${(at * 7_919) % 20_000}`;
  return {
    username,
    email: `${username}@example.com`,
    plan: PLANS[at % PLANS.length]!,
    signInMethod: at % 3 ? "password" : "oauth",
    emailVerified: at % 5 > 0,
    dailyAiRequests: (at * 104_729) % 100_000,
    dailyAiLimit: 100_000,
  };
});
const texts = new Map(people.map((user) => [user, `${user.username}\n${user.email}`]));

async function time(work: () => readonly AdminUser[]) {
  const begin = performance.now();
  for (let count = 0; count < 10; count++) if (!work().length) throw new Error("Nobody was found.");
  return performance.now() - begin;
}

test("20,000 people are searched, filtered and sorted about as fast as an array", () =>
  compare({
    name: "Searching, filtering and sorting 20,000 people",
    limit: 2,
    ours: () =>
      time(() => userList.find(people.toSorted(userList.orders.usage), "son1 example", { plan: "paid", signIn: "password" })),
    bare: () =>
      time(() =>
        people
          .toSorted((a, b) => b.dailyAiRequests - a.dailyAiRequests)
          .filter(
            (user) =>
              user.plan !== "Free" &&
              user.signInMethod === "password" &&
              texts.get(user)!.includes("son1") &&
              texts.get(user)!.includes("example"),
          ),
      ),
  }));
