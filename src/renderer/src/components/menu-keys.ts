import { inlineDirFactor } from '#renderer/core/i18n/i18n.ts'

/**
 * Handles the `keydown` of a menu: the up and down arrows, Home and End move through its items, and the arrow in
 * reading direction opens a submenu.
 */
export const moveInMenu = (event: KeyboardEvent): void => {
  const { key, target } = event
  const isOnwards = key === (inlineDirFactor() === 1 ? 'ArrowRight' : 'ArrowLeft')
  if (isOnwards && target instanceof HTMLElement && target.ariaHasPopup) {
    event.preventDefault()
    target.click()
  } else moveFocus(event, '[role^="menuitem"]', 'ArrowDown', 'ArrowUp')
}

/** Handles the `keydown` of a toolbar. Only its first button is reached with Tab; the others have `tabindex="-1"`. */
export const moveInToolbar = (event: KeyboardEvent): void => {
  if (inlineDirFactor() === 1) moveFocus(event, 'button', 'ArrowRight', 'ArrowLeft')
  else moveFocus(event, 'button', 'ArrowLeft', 'ArrowRight')
}

/**
 * Handles the `keydown` of a list of choices, each an `input`, where a choice leads on at once: the arrows move to a
 * choice without making it.
 */
export const moveInChoices = (event: KeyboardEvent): void => {
  if (event.target instanceof HTMLInputElement) moveFocus(event, 'input', 'ArrowDown', 'ArrowUp')
}

const moveFocus = (event: KeyboardEvent, selector: string, nextKey: string, previousKey: string): void => {
  if (!(event.currentTarget instanceof Element)) return
  const items: readonly (Element | null)[] = [
    ...event.currentTarget.querySelectorAll(`${selector}:not(:disabled)`),
  ]
  const current = items.indexOf(document.activeElement)
  const targets: Readonly<Record<string, number>> = {
    [nextKey]: (current + 1) % items.length,
    [previousKey]: current > 0 ? current - 1 : items.length - 1,
    Home: 0,
    End: items.length - 1,
  }
  const target = targets[event.key]
  if (target === undefined) return
  event.preventDefault()
  const item = items[target]
  if (item instanceof HTMLElement) item.focus()
}
