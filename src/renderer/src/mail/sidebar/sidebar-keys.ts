// Handles the arrow keys in the sidebar, which is a single tab stop.

const ROW = '[data-row-id]'

/** Moves to the next or previous row. The arrow in reading direction opens a row, the other one closes it. */
export const moveInSidebar = (
  event: KeyboardEvent,
  sidebar: HTMLElement,
  toggle: (rowId: string) => void,
) => {
  const row = event.target
  if (!(row instanceof HTMLElement) || !row.dataset.rowId) return
  if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return

  const rows = [...sidebar.querySelectorAll<HTMLElement>(ROW)]
  const index = rows.indexOf(row)
  switch (event.key) {
    case 'ArrowDown':
    case 'ArrowUp':
      rows[event.key === 'ArrowDown' ? index + 1 : index - 1]?.focus()
      break
    case 'ArrowRight':
    case 'ArrowLeft': {
      const opens = (event.key === 'ArrowRight') === row.matches(':dir(ltr)')
      if (row.ariaExpanded === String(!opens)) toggle(row.dataset.rowId)
      break
    }
    default:
      return
  }
  event.preventDefault()
}

export const findRowElement = (sidebar: HTMLElement | null, rowId: string): HTMLElement | undefined =>
  [...(sidebar?.querySelectorAll<HTMLElement>(ROW) ?? [])].find(row => row.dataset.rowId === rowId)
