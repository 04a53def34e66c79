// Removes notes for the model that the agent's server writes into otherwise empty messages.

const OPENING = '[System:'
const SANITIZED = /saniti[sz]ed/
const UNFINISHED_NOTE = /\[System:\s*Empty message content saniti/

/** Returns the text for the user. Also removes a note that is still arriving. */
export const removeSystemNotes = (text: string): string => {
  const kept: string[] = []
  let keptUntil = 0
  let position = text.indexOf(OPENING)
  // Scans the text only once. A pattern that searches for the closing bracket from every opening one could take seconds on a
  // malicious text.
  while (position >= 0) {
    const end = text.indexOf(']', position)
    if (end < 0) break
    let next = end + 1
    if (SANITIZED.test(text.slice(position, end))) {
      kept.push(text.slice(keptUntil, position))
      while (text[next] === '\n') next++
      keptUntil = next
    }
    position = text.indexOf(OPENING, next)
  }
  const rest = text.slice(keptUntil)
  const lastNote = rest.slice(rest.lastIndexOf(']') + 1)
  const unfinishedAt = lastNote.search(UNFINISHED_NOTE)
  kept.push(unfinishedAt < 0 ? rest : rest.slice(0, unfinishedAt - lastNote.length))
  return kept.join('')
}
