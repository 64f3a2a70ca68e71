import { createRoot } from "react-dom/client";
import "../../src/styles/base.css";
import { EditorsPage } from "./EditorsPage.js";

createRoot(document.getElementById("root")!).render(<EditorsPage />);
