import { useRouter } from "@tanstack/react-router";

/** Marks what stands at the address of a page that a later version brings. */
export const toCome = <Component extends object>(component: Component): Component => Object.assign(component, { toCome: true });

export type HasPage = (address: string) => boolean;
/** Whether an address of the studio, as `routes.tsx` writes it, has its page. Nothing leads to one that hasn't: whoever builds the page opens every way to it. */
export function useHasPage(): HasPage {
  const pages: Partial<Record<string, { options: { component?: unknown } }>> = useRouter().routesByPath;
  return (address) => {
    const component = pages[address]?.options.component;
    return component !== undefined && !(component as { toCome?: boolean }).toCome;
  };
}
