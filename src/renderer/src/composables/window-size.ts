/*
 * Holds the window's inner size in a shallow ref, which each resize event gives a new object,
 * until the surrounding effect scope ends.
 */
import { onScopeDispose, type ShallowRef, shallowRef } from 'vue'

type WindowSize = Readonly<{ width: number; height: number }>

const readSize = (): WindowSize => ({ width: innerWidth, height: innerHeight })

/** Follows the window while the component lives. */
export const useWindowSize = (): Readonly<ShallowRef<WindowSize>> => {
  const size = shallowRef(readSize())
  const update = () => {
    size.value = readSize()
  }
  window.addEventListener('resize', update)
  onScopeDispose(() => window.removeEventListener('resize', update))
  return size
}
