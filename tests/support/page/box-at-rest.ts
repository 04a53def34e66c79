import { expect } from 'vitest'

const nextFrame = () => new Promise(requestAnimationFrame)

/**
 * Where an element is once it stands still, for a mouse that is to hit it. An area that has got another size passes it on
 * to its content only after the next frame has begun.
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
