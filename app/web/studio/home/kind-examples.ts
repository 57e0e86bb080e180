/** Example card. A click copies `prompt` to the message box. `hue` only distinguishes the cards. */
export type KindExample = { title: string; prompt: string; hue: number };

/**
 * Keeps the entries below short. The hue sits between the two strings, unlike in the type, so a
 * mix-up of title and prompt would still compile. The title is the visible text of the card and
 * its React key, so it must be unique within one kind; the same title under two kinds does no
 * harm. The hue reaches the stylesheet as the custom property `--hue`; the values below lie
 * between 0 and 358. For example, "Restaurant" with 60 becomes a card with `--hue: 60` whose click
 * puts the restaurant prompt into the page's seed.
 */
const example = (title: string, hue: number, prompt: string): KindExample => ({ title, prompt, hue });

/** Four example prompts for each kind, by kind id. */
export const KIND_EXAMPLES: Record<string, readonly KindExample[]> = {
  website: [
    example(
      "Studio portfolio",
      262,
      "Make a portfolio site for my photography studio, with a gallery of projects and a contact form.",
    ),
    example(
      "Restaurant",
      60,
      "Make a site for my neighborhood restaurant with the menu, opening hours and a way to book a table.",
    ),
    example("Product launch", 297, "Make a launch page for a new pair of wireless headphones with a waiting list."),
    example("Wedding", 3, "Make a wedding site with our story, the schedule, directions and an RSVP form."),
  ],
  chatbot: [
    example(
      "Support desk",
      217,
      "Make a chatbot that answers customers' questions about orders, returns and delivery for a small online shop.",
    ),
    example(
      "Recipe helper",
      92,
      "Make a chatbot that suggests dinners from what I have in the fridge and walks me through the recipe.",
    ),
    example("Study buddy", 137, "Make a chatbot that quizzes me on school biology and explains what I got wrong."),
    example(
      "HR policies",
      271,
      "Make a chatbot that answers staff questions about holidays, sick leave and expenses from our policies.",
    ),
  ],
  "desktop-app": [
    example("Focus timer", 241, "Make a focus timer with work and break lengths I can set, and a log of finished sessions."),
    example("Markdown notes", 100, "Make a notes app with a list of notes, a Markdown editor and a live preview side by side."),
    example(
      "Invoice maker",
      165,
      "Make an invoice maker that keeps my clients, adds up the items with tax and prints a clean page.",
    ),
    example("Habit tracker", 333, "Make a habit tracker that shows my streaks week by week."),
  ],
  "desktop-widget": [
    example("Calendar day", 28, "Make a widget that shows today's date and my next three appointments."),
    example("Weather", 247, "Make a weather widget with the temperature now and the next five hours."),
    example("Market watch", 158, "Make a widget that follows five share prices with a small chart for each."),
    example("World clocks", 282, "Make a widget with the time in Delhi, London, New York and Tokyo."),
  ],
  "mobile-app": [
    example("Expense split", 184, "Make an app that splits the costs of a trip between friends and shows who owes whom."),
    example("Workout log", 44, "Make an app to log my sets and weights at the gym and see how I improve."),
    example("Plant care", 134, "Make an app that reminds me when each of my plants needs water and light."),
    example("Café menu", 66, "Make an app for a café where guests browse the menu and build an order."),
  ],
  "chrome-extension": [
    example("Tab tidy", 261, "Make an extension that groups my open tabs by site and closes the duplicates."),
    example("Reading mode", 89, "Make an extension that shows any article as clean text with a size I can choose."),
    example("Price tracker", 159, "Make an extension that remembers the price of a product page and tells me when it falls."),
    example("Highlighter", 96, "Make an extension that lets me highlight text on pages and find my highlights again."),
  ],
  "safari-extension": [
    example("Focus blocker", 5, "Make an extension that blocks the sites I list during working hours."),
    example("Quick notes", 97, "Make an extension with a small notes panel that keeps a note for each site."),
    example("Dark pages", 278, "Make an extension that turns bright pages dark and remembers the sites where I switched it off."),
    example("Link saver", 241, "Make an extension that saves links with a tag and lists them in its popup."),
  ],
  game: [
    example(
      "Iron Rift FPS",
      45,
      "Make a first-person shooter in an abandoned iron mine with 3 weapons, waves of robots and a boss.",
    ),
    example("Space Worm 3D", 280, "Make a 3D snake game in space with 5 planets, power-ups and a high score."),
    example("Side Scroller", 140, "Make a side-scrolling platformer with double jump, 4 levels and hidden coins."),
    example("The Rogue", 310, "Make a turn-based dungeon crawler with random rooms, 6 monsters and an inventory."),
  ],
  building: [
    example("Courtyard house", 72, "Design a single-storey family house with three bedrooms around a courtyard."),
    example("Clinic", 206, "Design a small clinic with a waiting room, four consulting rooms and step-free access."),
    example("Café", 56, "Design a corner café with 40 seats, an open kitchen and a terrace."),
    example("Studio flat", 256, "Design a 35 square metre studio flat with a sleeping loft and a place to work."),
  ],
  notebook: [
    example("Sales review", 229, "Analyse a year of monthly sales by region and show what grew and what fell."),
    example("Survey results", 311, "Analyse the answers of a customer survey with 10 questions and chart the main findings."),
    example("Loan EMI", 160, "Work out the monthly payments of a home loan and compare three interest rates over 20 years."),
    example("Weather data", 255, "Analyse ten years of daily temperatures and show how the seasons have shifted."),
  ],
  slides: [
    example("Investor pitch", 268, "Make a 10-slide investor pitch for a start-up that delivers groceries by bicycle."),
    example(
      "Land analysis",
      129,
      "Make a presentation that analyzes a 2-hectare plot for a housing project: location, access, risks and costs.",
    ),
    example("Quarterly review", 271, "Make a quarterly review deck with revenue, highlights, problems and next steps."),
    example("Lesson plan", 81, "Make slides for a school lesson on the water cycle with a short quiz at the end."),
  ],
  document: [
    example(
      "Business plan",
      249,
      "Write a business plan for a bakery with two employees, including a budget for the first year.",
    ),
    example("Research brief", 286, "Write a two-page brief on the state of solar energy for homes, with a table of costs."),
    example("Offer letter", 68, "Write an offer letter for a graphic designer who starts on the first of next month."),
    example("Trip plan", 200, "Write a day-by-day plan for a week in Japan with a family of four."),
  ],
  spreadsheet: [
    example("Monthly budget", 157, "Make a monthly household budget with categories, totals and what is left."),
    example("Inventory", 102, "Make an inventory sheet for a small shop that marks what has to be ordered again."),
    example("Sales tracker", 247, "Make a sales tracker with a row for each deal, its stage, and a forecast by month."),
    example("Event costs", 358, "Make a cost sheet for a company party with 80 guests that compares plan and actual costs."),
  ],
  visualization: [
    example("Revenue dashboard", 279, "Make a dashboard of monthly revenue by product with a filter for the year."),
    example("Population map", 207, "Make a map that shows the population of the world's 50 largest cities as circles."),
    example("Fitness stats", 49, "Make charts of my weekly running distance, pace and heart rate."),
    example("Budget split", 154, "Make an interactive chart of how a city spends its budget, from departments down to projects."),
  ],
  diagram: [
    example(
      "Signup flow",
      258,
      "Draw the steps of signing up for an app, with email confirmation and what happens when it fails.",
    ),
    example("Org chart", 294, "Draw the organization chart of a company with a director, four departments and their teams."),
    example(
      "Cloud architecture",
      222,
      "Draw the architecture of a web shop with a load balancer, two servers, a cache and a database.",
    ),
    example("Order process", 82, "Draw how an order goes from the customer through payment and packing to delivery."),
  ],
  image: [
    example("Festival poster", 0, "Design a poster for a summer music festival by the sea with room for eight bands."),
    example("Instagram post", 307, "Design an Instagram post that announces a weekend sale in a plant shop."),
    example("Event banner", 248, "Design a wide banner for a developer conference with its date and place."),
    example("Menu card", 78, "Design a one-page menu card for a wine bar with twelve small dishes."),
  ],
  video: [
    example("Product teaser", 281, "Make a 15-second teaser for a smart watch that ends with its name."),
    example("Explainer", 202, "Make a 30-second explainer of how solar panels turn light into electricity."),
    example("Birthday", 350, "Make a cheerful birthday greeting for Maya with balloons and confetti."),
    example("Logo reveal", 90, "Make a 5-second logo reveal in which the letters of VELMO are drawn as lines."),
  ],
  audio: [
    example("Podcast intro", 296, "Make a 20-second podcast intro with a warm beat and a spoken welcome."),
    example("Bedtime story", 270, "Tell a five-minute bedtime story about a lighthouse cat, read slowly."),
    example("Rain ambience", 221, "Make a soundscape of rain on a tin roof with distant thunder that I can leave running."),
    example("Meditation", 163, "Make a ten-minute guided breathing meditation with soft tones."),
  ],
};
