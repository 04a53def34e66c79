/**
 * Calls back once, when the drag that has just begun is over. An element that has been removed meanwhile gets no
 * "dragend". But the pointer sends no moves while something is dragged, so its first move shows the end.
 */
export const whenDragEnds = (onEnd: () => void): void => {
  const listening = new AbortController()
  const finish = (): void => {
    listening.abort()
    onEnd()
  }
  const { signal } = listening
  window.addEventListener('dragend', finish, { signal })
  window.addEventListener('drop', finish, { signal })
  window.addEventListener('pointermove', ({ buttons }) => buttons === 0 && finish(), { signal })
}
