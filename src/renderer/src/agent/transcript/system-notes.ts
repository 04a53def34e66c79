// Where a message was empty, the agent's server writes a note for the model into the text. Nobody else needs it.

const OPENING = '[System:'
const SANITIZED = /saniti[sz]ed/
const UNFINISHED_NOTE = /\[System:\s*Empty message content saniti/

/** The text as the user is to read it, also while such a note is still arriving. */
export const removeSystemNotes = (text: string): string => {
  const kept: string[] = []
  let keptUntil = 0
  let position = text.indexOf(OPENING)
  // One pass. A pattern that looks for the closing bracket from each opening takes seconds on a hostile text.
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
