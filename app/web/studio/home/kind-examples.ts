/** `prompt` goes into the message box when the card is picked; the colours are its gradient, the darker one first. */
export type KindExample = { title: string; prompt: string; colors: readonly [string, string] };

const example = (title: string, darker: string, lighter: string, prompt: string): KindExample => ({
  title,
  prompt,
  colors: [darker, lighter],
});

/** Four requests for each kind, as somebody would write them. */
export const KIND_EXAMPLES: Record<string, readonly KindExample[]> = {
  website: [
    example(
      "Studio portfolio",
      "#2b3a55",
      "#8fa8d6",
      "Make a portfolio site for my photography studio, with a gallery of projects and a contact form.",
    ),
    example(
      "Restaurant",
      "#6b2f1f",
      "#e0a26f",
      "Make a site for my neighbourhood restaurant with the menu, opening hours and a way to book a table.",
    ),
    example(
      "Product launch",
      "#3b2a6b",
      "#b39af0",
      "Make a launch page for a new pair of wireless headphones with a waiting list.",
    ),
    example("Wedding", "#6a3d4c", "#e8b9c4", "Make a wedding site with our story, the schedule, directions and an RSVP form."),
  ],
  chatbot: [
    example(
      "Support desk",
      "#1f4b5c",
      "#7fc3d6",
      "Make a chatbot that answers customers' questions about orders, returns and delivery for a small online shop.",
    ),
    example(
      "Recipe helper",
      "#5a4a1c",
      "#dcc06a",
      "Make a chatbot that suggests dinners from what I have in the fridge and walks me through the recipe.",
    ),
    example(
      "Study buddy",
      "#2f4a2c",
      "#9ccb8a",
      "Make a chatbot that quizzes me on school biology and explains what I got wrong.",
    ),
    example(
      "HR policies",
      "#3c3f4a",
      "#aab0c2",
      "Make a chatbot that answers staff questions about holidays, sick leave and expenses from our policies.",
    ),
  ],
  "desktop-app": [
    example(
      "Focus timer",
      "#1d3f5e",
      "#78b4e0",
      "Make a focus timer with work and break lengths I can set, and a log of finished sessions.",
    ),
    example(
      "Markdown notes",
      "#3a3a36",
      "#b5b3a6",
      "Make a notes app with a list of notes, a Markdown editor and a live preview side by side.",
    ),
    example(
      "Invoice maker",
      "#1f4d3d",
      "#7cc7a6",
      "Make an invoice maker that keeps my clients, adds up the items with tax and prints a clean page.",
    ),
    example("Habit tracker", "#5b2f56", "#d59acb", "Make a habit tracker that shows my streaks week by week."),
  ],
  "desktop-widget": [
    example("Calendar day", "#6b2b2b", "#e79a8f", "Make a widget that shows today's date and my next three appointments."),
    example("Weather", "#23477a", "#8fc0ee", "Make a weather widget with the temperature now and the next five hours."),
    example("Market watch", "#1e4a3a", "#83cfa4", "Make a widget that follows five share prices with a small chart for each."),
    example("World clocks", "#2e2f52", "#9fa2dc", "Make a widget with the time in Delhi, London, New York and Tokyo."),
  ],
  "mobile-app": [
    example(
      "Expense split",
      "#1f4f4a",
      "#80d0c4",
      "Make an app that splits the costs of a trip between friends and shows who owes whom.",
    ),
    example("Workout log", "#5a2a1e", "#eb9b78", "Make an app to log my sets and weights at the gym and see how I improve."),
    example("Plant care", "#2c4a25", "#a2cf86", "Make an app that reminds me when each of my plants needs water and light."),
    example("Café menu", "#4d3524", "#d3ab84", "Make an app for a café where guests browse the menu and build an order."),
  ],
  "chrome-extension": [
    example("Tab tidy", "#24406b", "#8fb0ea", "Make an extension that groups my open tabs by site and closes the duplicates."),
    example(
      "Reading mode",
      "#4a4232",
      "#d2c4a0",
      "Make an extension that shows any article as clean text with a size I can choose.",
    ),
    example(
      "Price tracker",
      "#1f4c38",
      "#7fcda2",
      "Make an extension that remembers the price of a product page and tells me when it falls.",
    ),
    example(
      "Highlighter",
      "#5c4a14",
      "#ecd266",
      "Make an extension that lets me highlight text on pages and find my highlights again.",
    ),
  ],
  "safari-extension": [
    example("Focus blocker", "#5c2434", "#e58ba0", "Make an extension that blocks the sites I list during working hours."),
    example("Quick notes", "#544718", "#e3cd6d", "Make an extension with a small notes panel that keeps a note for each site."),
    example(
      "Dark pages",
      "#20222e",
      "#8388a6",
      "Make an extension that turns bright pages dark and remembers the sites where I switched it off.",
    ),
    example("Link saver", "#204767", "#84bbe3", "Make an extension that saves links with a tag and lists them in its popup."),
  ],
  game: [
    example(
      "Iron Rift FPS",
      "#3a2420",
      "#c9764f",
      "Make a first-person shooter in an abandoned iron mine with 3 weapons, waves of robots and a boss.",
    ),
    example("Space Worm 3D", "#1d1f4e", "#7c7df0", "Make a 3D snake game in space with 5 planets, power-ups and a high score."),
    example(
      "Side Scroller",
      "#24502f",
      "#8bd27c",
      "Make a side-scrolling platformer with double jump, 4 levels and hidden coins.",
    ),
    example(
      "The Rogue",
      "#3b2b4a",
      "#b48fd0",
      "Make a turn-based dungeon crawler with random rooms, 6 monsters and an inventory.",
    ),
  ],
  building: [
    example(
      "Courtyard house",
      "#55412c",
      "#d9b78d",
      "Design a single-storey family house with three bedrooms around a courtyard.",
    ),
    example(
      "Clinic",
      "#20505a",
      "#8fd0d8",
      "Design a small clinic with a waiting room, four consulting rooms and step-free access.",
    ),
    example("Café", "#4b3327", "#cfa283", "Design a corner café with 40 seats, an open kitchen and a terrace."),
    example(
      "Studio flat",
      "#3c4148",
      "#b1bac6",
      "Design a 35 square metre studio flat with a sleeping loft and a place to work.",
    ),
  ],
  notebook: [
    example("Sales review", "#1f4a63", "#84c2df", "Analyse a year of monthly sales by region and show what grew and what fell."),
    example(
      "Survey results",
      "#4a2f5f",
      "#c39ae0",
      "Analyse the answers of a customer survey with 10 questions and chart the main findings.",
    ),
    example(
      "Loan EMI",
      "#1f4e3b",
      "#85cfa8",
      "Work out the monthly payments of a home loan and compare three interest rates over 20 years.",
    ),
    example(
      "Weather data",
      "#27477c",
      "#93bcf0",
      "Analyse ten years of daily temperatures and show how the seasons have shifted.",
    ),
  ],
  slides: [
    example(
      "Investor pitch",
      "#1e2a4a",
      "#7f98dc",
      "Make a 10-slide investor pitch for a start-up that delivers groceries by bicycle.",
    ),
    example(
      "Land analysis",
      "#35472a",
      "#a9c589",
      "Make a presentation that analyses a 2-hectare plot for a housing project: location, access, risks and costs.",
    ),
    example(
      "Quarterly review",
      "#3c3d42",
      "#b2b5be",
      "Make a quarterly review deck with revenue, highlights, problems and next steps.",
    ),
    example(
      "Lesson plan",
      "#5b3f1b",
      "#e2b667",
      "Make slides for a school lesson on the water cycle with a short quiz at the end.",
    ),
  ],
  document: [
    example(
      "Business plan",
      "#22384f",
      "#8aaccf",
      "Write a business plan for a bakery with two employees, including a budget for the first year.",
    ),
    example(
      "Research brief",
      "#3b3a57",
      "#a9a7d8",
      "Write a two-page brief on the state of solar energy for homes, with a table of costs.",
    ),
    example(
      "Offer letter",
      "#4a3b30",
      "#cdb296",
      "Write an offer letter for a graphic designer who starts on the first of next month.",
    ),
    example("Trip plan", "#1f4f54", "#83ccd0", "Write a day-by-day plan for a week in Japan with a family of four."),
  ],
  spreadsheet: [
    example("Monthly budget", "#1f4b36", "#82cb9f", "Make a monthly household budget with categories, totals and what is left."),
    example(
      "Inventory",
      "#42402f",
      "#c2bd92",
      "Make an inventory sheet for a small shop that marks what has to be ordered again.",
    ),
    example(
      "Sales tracker",
      "#20466b",
      "#88b9e6",
      "Make a sales tracker with a row for each deal, its stage, and a forecast by month.",
    ),
    example(
      "Event costs",
      "#5a2f3f",
      "#df9db3",
      "Make a cost sheet for a company party with 80 guests that compares plan and actual costs.",
    ),
  ],
  visualization: [
    example(
      "Revenue dashboard",
      "#2b3170",
      "#98a0f2",
      "Make a dashboard of monthly revenue by product with a filter for the year.",
    ),
    example(
      "Population map",
      "#1d4d57",
      "#7fcbd6",
      "Make a map that shows the population of the world's 50 largest cities as circles.",
    ),
    example("Fitness stats", "#5e2f1c", "#f0a074", "Make charts of my weekly running distance, pace and heart rate."),
    example(
      "Budget split",
      "#25503a",
      "#8fd3a5",
      "Make an interactive chart of how a city spends its budget, from departments down to projects.",
    ),
  ],
  diagram: [
    example(
      "Signup flow",
      "#24436f",
      "#8db3ec",
      "Draw the steps of signing up for an app, with e-mail confirmation and what happens when it fails.",
    ),
    example(
      "Org chart",
      "#403f46",
      "#b7b5c1",
      "Draw the organisation chart of a company with a director, four departments and their teams.",
    ),
    example(
      "Cloud architecture",
      "#1d4c5e",
      "#7ec4dc",
      "Draw the architecture of a web shop with a load balancer, two servers, a cache and a database.",
    ),
    example(
      "Order process",
      "#57401d",
      "#dfb76c",
      "Draw how an order goes from the customer through payment and packing to delivery.",
    ),
  ],
  image: [
    example(
      "Festival poster",
      "#64263f",
      "#f08bab",
      "Design a poster for a summer music festival by the sea with room for eight bands.",
    ),
    example("Instagram post", "#4d2f6e", "#c79bf0", "Design an Instagram post that announces a weekend sale in a plant shop."),
    example("Event banner", "#1f4468", "#86b8e8", "Design a wide banner for a developer conference with its date and place."),
    example("Menu card", "#4a3a26", "#d0b284", "Design a one-page menu card for a wine bar with twelve small dishes."),
  ],
  video: [
    example("Product teaser", "#25263a", "#8c90c4", "Make a 15-second teaser for a smart watch that ends with its name."),
    example("Explainer", "#1f4e56", "#82cdd3", "Make a 30-second explainer of how solar panels turn light into electricity."),
    example("Birthday", "#6a2c4e", "#f29ac4", "Make a cheerful birthday greeting for Maya with balloons and confetti."),
    example("Logo reveal", "#3a3326", "#cdb984", "Make a 5-second logo reveal in which the letters of VELMO are drawn as lines."),
  ],
  audio: [
    example("Podcast intro", "#3a2860", "#a98af0", "Make a 20-second podcast intro with a warm beat and a spoken welcome."),
    example("Bedtime story", "#1f2f57", "#8a9fe0", "Tell a five-minute bedtime story about a lighthouse cat, read slowly."),
    example(
      "Rain ambience",
      "#27444f",
      "#8fb8c6",
      "Make a soundscape of rain on a tin roof with distant thunder that I can leave running.",
    ),
    example("Meditation", "#2d4b40", "#96c9b0", "Make a ten-minute guided breathing meditation with soft tones."),
  ],
};
