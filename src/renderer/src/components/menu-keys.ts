const ITEM = '[role^="menuitem"]:not(:disabled)'

/** For the `keydown` of a menu: the arrows, Home and End move through its items. */
export const moveInMenu = (event: KeyboardEvent): void => {
  if (!(event.currentTarget instanceof Element)) return
  const items: readonly (Element | null)[] = [...event.currentTarget.querySelectorAll(ITEM)]
  const current = items.indexOf(document.activeElement)
  const targets: Readonly<Record<string, number>> = {
    ArrowDown: (current + 1) % items.length,
    ArrowUp: current > 0 ? current - 1 : items.length - 1,
    Home: 0,
    End: items.length - 1,
  }
  const target = targets[event.key]
  if (target === undefined) return
  event.preventDefault()
  const item = items[target]
  if (item instanceof HTMLElement) item.focus()
}
