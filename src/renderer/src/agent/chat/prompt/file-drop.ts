import { useEventListener } from '@vueuse/core'
import { type Ref, ref } from 'vue'
import { carriesFiles } from '#renderer/core/carries-files.ts'

/** Accepts files that are dropped on an element. The returned ref is true while files are held over it. */
export const useFileDrop = (
  target: Readonly<Ref<HTMLElement | null>>,
  take: (files: readonly File[]) => void,
): Readonly<Ref<boolean>> => {
  const isOver = ref(false)
  useEventListener(target, 'dragover', event => {
    if (!carriesFiles(event)) return
    event.preventDefault()
    isOver.value = true
  })
  useEventListener(target, 'dragleave', ({ relatedTarget }) => {
    if (!(relatedTarget instanceof Node && target.value?.contains(relatedTarget))) isOver.value = false
  })
  useEventListener(target, 'drop', event => {
    isOver.value = false
    if (!carriesFiles(event)) return
    event.preventDefault()
    take([...(event.dataTransfer?.files ?? [])])
  })
  return isOver
}
