/*
 * Checks when a second opinion exists and how its badge shows it: label, tooltip and a colour for
 * agreement or difference.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { showComponent } from '#tests/support/page/show-component.ts'
import { hasZaraAnswer } from './second-opinion.ts'
import BrainZaraBadge from './second-opinion-badge.vue'

const CLIENTS = { zaraCategoryId: 'c1', zaraCategoryName: 'Clients' }

// 0.926 rounds to 93%, and a confidence of 0 still shows. An explicit agreement outweighs the
// names: "Kunden" agrees with "Clients", while "C1" differs from "c1" although only the case is
// different. Without a category to compare, the tooltip is just the label.
test.each([
  [{ ...CLIENTS, zaraConfidence: 0.926 }, ' clients ', 'Zara: Clients 93%', /\(93%\).*“clients”/, 'success'],
  [{ ...CLIENTS, zaraConfidence: 0 }, 'Later', 'Zara: Clients 0%', /\(0%\).*“Later”/, 'warning'],
  [{ ...CLIENTS, zaraAgreement: true }, 'Kunden', 'Zara: Clients', /“Clients”\. .*“Kunden”/, 'success'],
  [{ zaraCategoryId: 'c1', zaraAgreement: false }, 'C1', 'Zara: c1', /“c1”\. .*“C1”/, 'warning'],
  [CLIENTS, undefined, 'Zara: Clients', /^Zara: Clients$/, 'warning'],
] as const)('the opinion %j of something in %j shows as %j', async (zara, category, label, tooltip, look) => {
  expect(hasZaraAnswer(zara)).toBe(true)
  showComponent(BrainZaraBadge, { zara, category })
  const badge = page.getByTitle(tooltip)
  await expect.element(badge).toMatchTextContent(label)
  await expect.element(badge).toHaveClass(`chip-${look}`)
})

// Confidence or agreement alone does not count, since only a name or an id makes an answer.
test('without a category there is no opinion', () => {
  expect([{}, { zaraConfidence: 0.9 }, { zaraAgreement: true }].map(hasZaraAnswer)).toEqual([
    false,
    false,
    false,
  ])
})
