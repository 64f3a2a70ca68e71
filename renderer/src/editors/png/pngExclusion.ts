/**
 * For menus, frames and handles that float over a note: marked with it, an element never becomes part of a copied
 * picture. To be spread into its attributes.
 */
export const PNG_EXCLUDED = { "data-png-excluded": "true" } as const;

export function removeExcludedElements(copy: Element): void {
  for (const element of copy.querySelectorAll('[data-png-excluded="true"]')) element.remove();
}
