/** Tells what is open for an event over a pane of the calendar: its details in a dialog or a card, or the editor. */
export const eventLayer = (): 'nothing' | 'card' | 'dialog' | 'editor' => {
  if (document.querySelector('[data-testid="calendar-action-card"]')) return 'editor'
  const details = document.querySelector('[data-testid="event-details"]')
  if (!details) return 'nothing'
  return details.closest('[aria-modal="true"]') ? 'dialog' : 'card'
}
