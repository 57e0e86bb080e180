/** `keywords`: additional search terms. */
export type PromptSuggestion = { id: string; prompt: string; keywords?: readonly string[] };

/**
 * Shorthand for a catalog entry. Keywords come as one string and are split at a comma followed by
 * a space, so "1:1, manager, feedback talk" becomes three search terms, and a comma without a
 * space would leave two terms joined. A keyword may consist of several words: `matchCatalog` first
 * compares the query with the start of the whole keyword, then compares each typed token with the
 * start of the separate words. The query "1:1" thus finds the one-on-one prompt by keyword,
 * although its text doesn't contain those characters. All three parameters are strings, so the
 * compiler doesn't notice swapped arguments.
 */
const entry = (id: string, keywords: string, prompt: string): PromptSuggestion => ({
  id,
  prompt,
  keywords: keywords.split(", "),
});

/** Ready-made prompts. The order decides between equally good matches. */
export const PROMPT_SUGGESTION_CATALOG: readonly PromptSuggestion[] = [
  entry(
    "learning-roadmap",
    "curriculum, course, skill path",
    "Create a learning roadmap for a skill I name. Split it into stages, each with a goal, the best material, a small project and a way to check my progress.",
  ),
  entry(
    "learn-from-scratch",
    "teach me, beginner, basics, tutorial",
    "Learn a topic with me from scratch: I name it, and you write a first lesson with plain words, one worked example, three exercises and their answers.",
  ),
  entry(
    "study-plan",
    "exam, revision, homework",
    "Make a study plan for an exam I describe. List the topics by weight, spread them over the weeks I have, and add review days and practice tests.",
  ),
  entry(
    "explain-tradeoffs",
    "pros and cons, decide, choice, versus",
    "Explain the tradeoffs between options I list. Compare cost, effort, risk and what each rules out in a table, then say which you would pick and why.",
  ),
  entry(
    "research-summary",
    "investigate, sources, literature, findings",
    "Research a question I ask and write a summary of two pages: the short answer, the main findings with their sources, what is disputed and what is unknown.",
  ),
  entry(
    "one-on-one",
    "1:1, manager, feedback talk",
    "Prepare a one-on-one meeting from notes I paste. Suggest three topics in order of weight, a question for each, and the follow-ups from last time.",
  ),
  entry(
    "write-proposal",
    "pitch, offer, bid",
    "Write a proposal for a project I describe. Cover the problem, the approach, the deliverables, a timeline, the price and what happens after a yes.",
  ),
  entry(
    "write-status-update",
    "weekly report, progress, standup",
    "Write a status update from notes I paste. Lead with whether we are on track, then give what got done, what comes next, the risks and the help needed.",
  ),
  entry(
    "write-postmortem",
    "incident, outage, retrospective, root cause",
    "Write a postmortem of an incident I describe, without blame. Include a timeline, the impact, the causes, what went well and the actions with owners.",
  ),
  entry(
    "rewrite-clearer",
    "edit, improve text, simplify, proofread",
    "Rewrite a text I paste so that it is clearer and a third shorter. Keep my meaning and tone, and list the places where you were unsure what I meant.",
  ),
  entry(
    "write-email",
    "mail, reply, message, letter",
    "Write an email for a situation I describe. Make the request clear in the first sentence, keep it under 150 words, and offer a warmer second version.",
  ),
  entry(
    "write-job-description",
    "hiring, role, recruit, vacancy",
    "Write a job description for a role I name. Say what the person will do in the first year, what they need to know, what we offer and how to apply.",
  ),
  entry(
    "team-meeting",
    "all hands, weekly sync, team deck",
    "Create slides for a team meeting from notes I paste. Use one idea on each slide: the numbers, what changed, the decisions we need and who does what.",
  ),
  entry(
    "exec-review",
    "quarterly review, qbr, leadership, board",
    "Create an executive review deck from figures I paste. Open with the conclusion, then show results against the plan, the causes, the risks and the asks.",
  ),
  entry(
    "pitch-deck",
    "investors, startup, fundraising, slides",
    "Create a pitch deck for a company I describe in ten slides: the problem, the solution, the market, traction, the model, the team and what we ask for.",
  ),
  entry(
    "explainer-deck",
    "presentation, training, lecture, slides",
    "Create a deck that explains a subject I name to people new to it. Build from one everyday example, use a picture on each slide, and end with a recap.",
  ),
  entry(
    "insights",
    "analyze data, analysis, trends, csv",
    "Analyze data that I attach and tell me the five findings that matter most. Give a chart for each, say how sure you are, and name what to look at next.",
  ),
  entry(
    "build-tracker",
    "log, checklist, inventory, spreadsheet",
    "Build a tracker sheet for something I name. Give it clear columns, drop-down states, due dates that stand out when late, and a summary at the top.",
  ),
  entry(
    "build-budget",
    "expenses, finance, forecast, money",
    "Build a budget sheet for a project or household I describe. Group income and costs, compare plan and actual by month, and show what is left.",
  ),
  entry(
    "clean-data",
    "duplicates, tidy, format, csv",
    "Clean up data that I attach. Remove duplicates, make dates and names consistent, mark the rows that look wrong, and list every change you made.",
  ),
  entry(
    "chart-data",
    "graph, plot, visualize, visualise",
    "Chart data that I paste. Pick the kind of chart that makes the point clearest, label it directly, and write the one sentence a reader should remember.",
  ),
  entry(
    "workflow",
    "process, flowchart, automation, steps",
    "Draw a workflow for a process I describe. Show each step with who does it, the decisions and what follows from them, and mark where time is lost.",
  ),
  entry(
    "build-app",
    "application, tool, program, software",
    "Build an app for a job I describe. Start with the one screen that matters most, keep my data between visits, and make it pleasant on a phone as well.",
  ),
  entry(
    "build-dashboard",
    "metrics, kpi, monitor, report",
    "Build a dashboard for numbers I attach. Put the three that matter at the top, show how they change over time, and let me filter by date and group.",
  ),
  entry(
    "build-form",
    "survey, questionnaire, sign-up, booking",
    "Build a form that collects details I list. Ask one thing at a time, check the answers as they are typed, and show everything I received in a table.",
  ),
  entry(
    "summarize-inbox",
    "email digest, unread, triage, mail",
    "Summarize my inbox from an account I connect. Group messages by what they need from me, put the urgent ones first, and draft replies for the easy ones.",
  ),
  entry(
    "build-site",
    "website, landing page, homepage, web page",
    "Build a website for a business or project I describe. Give it a clear first screen, pages for what we offer and who we are, and an easy way to reach us.",
  ),
  entry(
    "build-portfolio",
    "personal site, showcase, resume, cv",
    "Build a portfolio site from work I attach. Let the pictures lead, give each project a short story with my part in it, and add a page to get in touch.",
  ),
  entry(
    "design-poster",
    "flyer, print, event poster",
    "Design a poster for an event I describe. Make the title readable from across a room, use one strong picture, and keep date, place and price together.",
  ),
  entry(
    "design-social",
    "instagram, post, banner, campaign",
    "Design a set of social media posts for a topic I name. Make five that belong together, in square and tall sizes, each with a caption of two sentences.",
  ),
  entry(
    "plan-project",
    "milestones, roadmap, gantt, schedule",
    "Plan a project I describe. Split it into milestones with owners and dates, show what depends on what, and name the three things most likely to go wrong.",
  ),
  entry(
    "plan-launch",
    "release, go to market, rollout",
    "Plan the launch of a product I describe. Cover the weeks before, the day itself and the week after, with who does what and how we will know it worked.",
  ),
  entry(
    "plan-event",
    "party, conference, wedding, offsite",
    "Plan an event I describe. Give me a budget, a list of what to book and by when, a schedule for the day, and what we do if the weather turns.",
  ),
  entry(
    "plan-agenda",
    "meeting, workshop, schedule",
    "Plan an agenda for a meeting I describe. Give each point a goal, a time and a person, start with the decision that matters, and leave room to breathe.",
  ),
  entry(
    "brainstorm",
    "ideas, names, creative, inspiration",
    "Brainstorm ideas for a challenge I describe. Give me twenty that differ from each other, from safe to wild, then develop the best three a little further.",
  ),
];
