/**
 * For menus, frames and handles that float over a note: marked with it, an element never becomes part of a copied
 * picture. To be spread into its attributes.
 */
export const PNG_EXCLUDED = { "data-png-excluded": "true" } as const;

export const PNG_EXCLUDED_SELECTOR = '[data-png-excluded="true"]';

export function removeExcludedElements(copy: Element): void {
  for (const element of copy.querySelectorAll(PNG_EXCLUDED_SELECTOR)) element.remove();
}
