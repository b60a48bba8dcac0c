/** Tells a page that it stands inside another one, which already has the heading. */
import { createContext, useContext } from "react";

export const EmbeddedPageContext = createContext(false);
export const useEmbeddedPage = (): boolean => useContext(EmbeddedPageContext);
