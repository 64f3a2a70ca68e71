/*
 * Mounts the drawing page, which tests can restart through window.showEmptyNote.
 */
import { DrawingPage } from "./DrawingPage.js";
import { mountPage } from "./mountPage.js";

mountPage(DrawingPage);
