/*
 * Mounts the pin content page, which tests can restart through window.showEmptyNote.
 */
import { mountPage } from "./mountPage.js";
import { PinContentPage } from "./PinContentPage.js";

mountPage(PinContentPage);
