/**
 * Calls back once, when the drag that has just begun is over. An element that has left the page meanwhile gets no
 * "dragend"; but while something is dragged, the pointer sends no moves of its own.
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
