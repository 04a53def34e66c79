/** A file that is dropped where nothing takes it stays where it was. The browser would open it in place of the window. */
export const refuseStrayFileDrops = (): void => {
  const refuse = (event: DragEvent): void => {
    if (event.defaultPrevented || !event.dataTransfer || !carriesFiles(event)) return
    event.preventDefault()
    event.dataTransfer.dropEffect = 'none'
  }
  window.addEventListener('dragover', refuse)
  window.addEventListener('drop', refuse)
}

export const carriesFiles = ({ dataTransfer }: DragEvent): boolean =>
  dataTransfer?.types.includes('Files') ?? false
