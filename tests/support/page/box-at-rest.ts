import { expect } from 'vitest'

const nextFrame = () => new Promise(requestAnimationFrame)

/**
 * Returns the position of an element when it no longer moves, so that the mouse can hit it. The content of a resized
 * area changes its size only after the next frame has begun.
 */
export const boxAtRest = async (find: () => Element | null | undefined): Promise<DOMRect> => {
  const measure = async () => {
    await nextFrame()
    return find()?.getBoundingClientRect() ?? new DOMRect()
  }
  let box = new DOMRect()
  await expect
    .poll(
      async () => {
        const before = await measure()
        box = await measure()
        return box.height > 0 && JSON.stringify(box) === JSON.stringify(before)
      },
      { message: 'the element stands still' },
    )
    .toBe(true)
  return box
}
