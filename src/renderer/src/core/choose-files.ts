/** The browser throws away a field that nothing holds, also while its dialog is open. The choice would be lost without a word. */
const openFields = new Set<HTMLInputElement>()

/** Opens the dialog for files of this device. `accept` is that of an input, and empty for any file. */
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
