/*
 * Mounts the editors' page, which tests can restart through window.showEmptyNote.
 */
import { EditorsPage } from "./EditorsPage.js";
import { mountPage } from "./mountPage.js";

mountPage(EditorsPage);
