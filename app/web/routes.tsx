/**
 * All routes of the studio. Import new pages lazily in their line, so that their code is loaded on navigation. `pages/route-guard.tsx`
 * decides by path who may see a page, and in which frame.
 */
import { createRootRoute, createRoute, createRouter, lazyRouteComponent as lazy, redirect } from "@tanstack/react-router";
import { CrashPage, NotFoundPage } from "./foundation/error-pages.tsx";
import * as search from "./foundation/search-params.ts";
import { HomePage } from "./pages/home-page.tsx";
import { RootRoute } from "./pages/route-guard.tsx";

/**
 * The routes below are direct children of this one, so RootRoute surrounds whichever page is
 * shown.
 */
const rootRoute = createRootRoute({ component: RootRoute });
/**
 * Spread into each route to save repeating the parent. The router wants a function here, not the
 * route itself.
 */
const parent = { getParentRoute: () => rootRoute };
/**
 * Shared by the sign-in and sign-up routes for startups, which take different exports from one
 * module. Once either has loaded it, the other needs no further download.
 */
const startupsSignIn = () => import("./startups/auth-page.tsx");
const signInRedirects = () => import("./account/sign-in-redirects.tsx");

/**
 * HomePage is imported at the top and not lazily, so its code comes with the first load.
 */
const IndexRoute = createRoute({ ...parent, path: "/", validateSearch: search.homeSearch, component: HomePage });
/**
 * The second argument of lazy is the name of an export and has to match the module exactly. The
 * component's name needn't resemble the path, here or in the routes below.
 */
const ActivityRoute = createRoute({
  ...parent,
  path: "/activity",
  component: lazy(() => import("./studio/runs-page.tsx"), "AgentRunsPage"),
});
const AdminRoute = createRoute({
  ...parent,
  path: "/admin",
  component: lazy(() => import("./admin/admin-page.tsx"), "AdminPage"),
});
const AgentRoute = createRoute({
  ...parent,
  path: "/agent",
  validateSearch: search.agentSearch,
  component: lazy(() => import("./pages/agent-page.tsx"), "AgentPage"),
});
const AgentsRoute = createRoute({
  ...parent,
  path: "/agents",
  validateSearch: search.agentsSearch,
  component: lazy(() => import("./studio/agents/agents-page.tsx"), "AgentsPage"),
});
const AutomationsRoute = createRoute({
  ...parent,
  path: "/automations",
  component: lazy(() => import("./connectors/automations-page.tsx"), "AutomationsPage"),
});
const BlueprintsRoute = createRoute({
  ...parent,
  path: "/blueprints",
  component: lazy(() => import("./blueprints/templates-page.tsx"), "TemplatesPage"),
});
const ComputersRoute = createRoute({
  ...parent,
  path: "/computers",
  component: lazy(() => import("./studio/computers-page.tsx"), "ComputersPage"),
});
const ContextRoute = createRoute({
  ...parent,
  path: "/context",
  component: lazy(() => import("./pages/context-page.tsx"), "ContextPage"),
});
const CreationsRoute = createRoute({
  ...parent,
  path: "/creations",
  component: lazy(() => import("./library/websites-page.tsx"), "WebsitesPage"),
});
const ExploreRoute = createRoute({
  ...parent,
  path: "/explore",
  component: lazy(() => import("./blueprints/explore-page.tsx"), "ExplorePage"),
});
const GatekeepersRoute = createRoute({
  ...parent,
  path: "/gatekeepers",
  validateSearch: search.gatekeepersSearch,
  component: lazy(() => import("./connectors/connectors-page.tsx"), "ConnectorsPage"),
});
const LoginRoute = createRoute({ ...parent, path: "/login", component: lazy(signInRedirects, "ToLogin") });
const OutputsRoute = createRoute({
  ...parent,
  path: "/outputs",
  component: lazy(() => import("./library/library-page.tsx"), "LibraryPage"),
});
/**
 * PublicPageFrame links to this path and to “/terms” with plain anchors, so a new path has to be
 * entered there by hand.
 */
const PrivacyRoute = createRoute({
  ...parent,
  path: "/privacy",
  component: lazy(() => import("./public-pages/privacy-page.tsx"), "PrivacyPage"),
});
const ProfileRoute = createRoute({
  ...parent,
  path: "/profile",
  component: lazy(() => import("./settings/settings-page.tsx"), "SettingsPage"),
});
const ProvidersRoute = createRoute({
  ...parent,
  path: "/providers",
  component: lazy(() => import("./settings/providers/providers-page.tsx"), "ProvidersPage"),
});
const ServersRoute = createRoute({
  ...parent,
  path: "/servers",
  component: lazy(() => import("./servers/servers-page.tsx"), "ServersPage"),
});
const SignupRoute = createRoute({ ...parent, path: "/signup", component: lazy(signInRedirects, "ToSignup") });
const TermsRoute = createRoute({
  ...parent,
  path: "/terms",
  component: lazy(() => import("./public-pages/terms-page.tsx"), "TermsPage"),
});
const WorkspacesRoute = createRoute({
  ...parent,
  path: "/workspaces",
  component: lazy(() => import("./workspace-list/workspaces-page.tsx"), "WorkspacesPage"),
});
const BlueprintIdRoute = createRoute({
  ...parent,
  path: "/blueprint/$id",
  component: lazy(() => import("./blueprints/blueprint-page.tsx"), "BlueprintPage"),
});
const DeskRegistrationRoute = createRoute({
  ...parent,
  path: "/desk/registration",
  validateSearch: search.registrationSearch,
  component: lazy(() => import("./startups/desk-page.tsx"), "RegistrationsDeskPage"),
});
/**
 * Keeps addresses under “/brimlo” working by sending them to the workspace page. It has no
 * component, since the redirect happens before one would be drawn. It checks search parameters
 * with the same function as the workspace route, so they fit the target.
 */
const BrimloIdRoute = createRoute({
  ...parent,
  path: "/brimlo/$id",
  validateSearch: search.workspaceSearch,
  // The search taken from the arguments hides the imported module of that name inside this
  // function. It holds the parameters of the current address.
  beforeLoad: ({ params, search, location }) => {
    // The redirect is thrown, which stops the load of this route. For “/brimlo/7#notes” the target
    // is “/workspace/7#notes”, with the search kept. Replacing the history entry matters for the
    // Back button: otherwise it would return to the old address and be sent forward again.
    throw redirect({ to: "/workspace/$id", params, search, hash: location.hash, replace: true });
  },
});
/**
 * A sibling of “/gatekeepers” and not its child, so this page replaces the list instead of
 * appearing inside it.
 */
const GatekeepersAppIdRoute = createRoute({
  ...parent,
  path: "/gatekeepers/$appId",
  component: lazy(() => import("./connectors/connector-app-page.tsx"), "GatekeeperAppPage"),
});
const InviteTokenRoute = createRoute({
  ...parent,
  path: "/invite/$token",
  component: lazy(() => import("./account/invite-page.tsx"), "InvitePage"),
});
const LocalIdRoute = createRoute({
  ...parent,
  path: "/local/$id",
  component: lazy(() => import("./task/page/local-task-page.tsx"), "LocalTaskRoute"),
});
const ProjectsIdRoute = createRoute({
  ...parent,
  path: "/projects/$id",
  component: lazy(() => import("./studio/project-page.tsx"), "ProjectRoute"),
});
/**
 * SharedChatPage passes this exact path to useParams to read the token, so the path and the name
 * of the parameter have to change in both places.
 */
const ShareTokenRoute = createRoute({
  ...parent,
  path: "/share/$token",
  component: lazy(() => import("./public-pages/shared-chat-page.tsx"), "SharedChatPage"),
});
const StartupsApplyRoute = createRoute({
  ...parent,
  path: "/startups/apply",
  component: lazy(() => import("./startups/apply-page.tsx"), "StartupApplyPage"),
});
const StartupsDashboardRoute = createRoute({
  ...parent,
  path: "/startups/dashboard",
  validateSearch: search.dashboardSearch,
  component: lazy(() => import("./startups/dashboard-page.tsx"), "StartupsDashboardPage"),
});
const StartupsSigninRoute = createRoute({
  ...parent,
  path: "/startups/signin",
  validateSearch: search.startupsSigninSearch,
  component: lazy(startupsSignIn, "StartupsSigninPage"),
});
const StartupsSignupRoute = createRoute({
  ...parent,
  path: "/startups/signup",
  component: lazy(startupsSignIn, "StartupsSignupPage"),
});
const StudioKindRoute = createRoute({
  ...parent,
  path: "/studio/$kind",
  component: lazy(() => import("./studio/home/kind-page.tsx"), "StudioKindRoutePage"),
});
const WorkspaceIdRoute = createRoute({
  ...parent,
  path: "/workspace/$id",
  validateSearch: search.workspaceSearch,
  component: lazy(() => import("./workspace/workspace-page.tsx"), "WorkspacePage"),
});
/**
 * A lone “$” matches any path that no other route takes. The router ranks routes by how specific
 * they are, so this one doesn't win over the others wherever it stands in the list.
 */
const ElsewhereRoute = createRoute({ ...parent, path: "$", component: NotFoundPage });

/**
 * A route takes effect only once it is listed here; creating it above isn't enough. The list also
 * feeds the types, so a link to an unlisted path is a compile error.
 */
const routeTree = rootRoute.addChildren([
  IndexRoute,
  ActivityRoute,
  AdminRoute,
  AgentRoute,
  AgentsRoute,
  AutomationsRoute,
  BlueprintsRoute,
  ComputersRoute,
  ContextRoute,
  CreationsRoute,
  ExploreRoute,
  GatekeepersRoute,
  LoginRoute,
  OutputsRoute,
  PrivacyRoute,
  ProfileRoute,
  ProvidersRoute,
  ServersRoute,
  SignupRoute,
  TermsRoute,
  WorkspacesRoute,
  BlueprintIdRoute,
  DeskRegistrationRoute,
  BrimloIdRoute,
  GatekeepersAppIdRoute,
  InviteTokenRoute,
  LocalIdRoute,
  ProjectsIdRoute,
  ShareTokenRoute,
  StartupsApplyRoute,
  StartupsDashboardRoute,
  StartupsSigninRoute,
  StartupsSignupRoute,
  StudioKindRoute,
  WorkspaceIdRoute,
  ElsewhereRoute,
]);

/** Preloads a page's code when the person is about to follow a link, and restores scroll positions. */
export const createStudioRouter = () =>
  createRouter({
    routeTree,
    parseSearch: search.parseSearch,
    stringifySearch: search.stringifySearch,
    scrollRestoration: true,
    defaultPreload: "intent",
    defaultPreloadStaleTime: 0,
    // Reset by the next navigation: a page that is being left may fail for a moment.
    defaultErrorComponent: CrashPage,
  });

/**
 * Tells the library's types about this router. Link, redirect and useParams then know the paths,
 * parameters and search values of the tree above.
 */
declare module "@tanstack/react-router" {
  interface Register {
    /**
     * Derived from the function's return type, so it follows changes to the routes and needs no
     * router to exist at module level.
     */
    router: ReturnType<typeof createStudioRouter>;
  }
}
