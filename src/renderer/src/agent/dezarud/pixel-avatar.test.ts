/*
 * Checks how an agent's fields become a picture, from the raw motifs through classifyRole to
 * pixelForAgent. Most expected pictures come from MOTIFS itself, so the rows spelled out for qaBug
 * and scatter are what pins the digit replacement.
 */
import { expect, test } from 'vitest'
import { agentPixelCells, classifyRole, pixelForAgent } from './pixel-avatar.ts'
import { HASH_PALETTE, MOTIF_NAMES, MOTIFS, PALETTE } from './pixel-motifs.ts'

test('every motif is a framed square of eight by eight', () => {
  for (const name of MOTIF_NAMES) {
    const rows = MOTIFS[name]([])
    expect(rows.join('\n'), name).toMatch(/^k{8}\n(?:k[kcbwry]{6}k\n){6}k{8}$/)
  }
  expect(MOTIF_NAMES).toHaveLength(Object.keys(MOTIFS).length)
  expect(MOTIFS.qaBug([]).join(' ')).toBe(
    'kkkkkkkk kbcbcbck kcbbbbck kbcwwcbk kcbwwbck kbcbbcbk kcbcbcbk kkkkkkkk',
  )
  // One given colour replaces only the digit 1, and the 2 falls back to the default w, so k121221k
  // becomes kywywwyk.
  expect(MOTIFS.scatter(['y']).join(' ')).toBe(
    'kkkkkkkk kyykkyyk kywywwyk kwywwywk kywwwwyk kwyyyywk kyywwyyk kkkkkkkk',
  )
})

test('an agent shows its picture from the server, or else a motif that fits its texts', () => {
  const drawn = Array.from({ length: 8 }, () => 'rrrrzzzz')
  const tester = { id: 'agent_1', display_name: 'Finn', description: 'Tests every release' }
  expect(pixelForAgent({ ...tester, pixel: drawn })).toEqual(drawn)
  expect(agentPixelCells({ pixel: drawn }).slice(0, 8)).toEqual([
    ...Array(4).fill(PALETTE.r),
    ...Array(4).fill('transparent'),
  ])
  for (const pixel of [null, [], drawn.slice(1), [...drawn.slice(1), 7]])
    expect(pixelForAgent({ ...tester, pixel })).toEqual(MOTIFS.qaBug([]))
  expect(pixelForAgent({})).toEqual(MOTIFS.letterF(['y']))
  // The preset is found by the normalised name before the id is used as a hash seed, so the id
  // makes no difference here.
  expect(pixelForAgent({ id: 'agent_1', display_name: 'Vedovud' })).toEqual(
    pixelForAgent({ display_name: 'vedovud' }),
  )
  expect(agentPixelCells(tester)).toHaveLength(64)
})

test('a colour word changes only the motifs that allow it', () => {
  expect(classifyRole('Red team', '')).toEqual(MOTIFS.letterF(['r']))
  expect(classifyRole('Blue assistant', 'agent_1')).toEqual(MOTIFS.smile(['b']))
  expect(classifyRole('Blue tester', 'agent_1')).toEqual(MOTIFS.qaBug([]))
})

test('an agent without other information keeps its picture when its name changes', () => {
  const all = Array.from({ length: 200 }, (_, index) => pixelForAgent({ id: `agent_${index}`, name: 'Ida' }))
  expect(all).toEqual(all.map((_, index) => pixelForAgent({ id: `agent_${index}`, name: 'Otto' })))
  // With one colour per motif, ten motifs and five colours could give at most 50 pictures, so
  // passing this needs the second hashed colour to vary too.
  expect(new Set(all.map(rows => rows.join())).size).toBeGreaterThan(MOTIF_NAMES.length * HASH_PALETTE.length)
})
