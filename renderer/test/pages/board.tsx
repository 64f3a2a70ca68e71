/*
 * Renders the whole board into the root element, with the base styles.
 */
import { createRoot } from "react-dom/client";
import { BoardPage } from "./BoardPage.js";
import "../../src/styles/base.css";

createRoot(document.getElementById("root")!).render(<BoardPage />);
