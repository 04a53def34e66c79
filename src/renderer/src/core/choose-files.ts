/**
 * The inputs whose dialog is open. The browser discards an input that nothing references, and the user's choice with
 * it.
 */
const openFields = new Set<HTMLInputElement>()

/** Opens the system's dialog to choose files. `accept` is the attribute of a file input; empty allows any file. */
export const chooseFiles = (accept: string, take: (files: readonly File[]) => void): void => {
  const field = Object.assign(document.createElement('input'), { type: 'file', multiple: true, accept })
  const forget = () => void openFields.delete(field)
  openFields.add(field)
  field.addEventListener('cancel', forget)
  field.addEventListener('change', () => {
    forget()
    take([...(field.files ?? [])])
  })
  field.click()
}
