/*
 * Checks what a user can read of a persona item, from the server's form to the drawn page. Each
 * item passes through readProfile before a layout draws it, so the reading of the fields and the
 * drawing are tested together. The whole text is compared, which also proves what is left out.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page } from 'vitest/browser'
import { applyConfirmed, appPreferences } from '#renderer/core/preferences/preferences.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { readProfile } from './brain-profile.ts'
import BrainCardsLayout from './cards-layout.vue'
import BrainRowsLayout from './rows-layout.vue'

type Kind = 'rows' | 'cards'

/**
 * Blanks between elements depend on the markup, so both sides are compared without them.
 */
const withoutBlanks = (text: string): string => text.replace(/\s/g, '')

/** Shows an item that the server has sent, and returns its whole text. */
const showItem = async (kind: Kind, item: object): Promise<string> => {
  openPageBridge({})
  const meta = { ownerName: '', emailsAnalyzed: 0, factsLearned: 0 }
  // The computed key puts the item under "rows" or "cards", whichever the kind makes readProfile
  // look for.
  const [section] = readProfile({
    meta,
    sections: [{ id: 's', kind, [kind]: [{ id: 'i', ...item }] }],
  }).sections
  showComponent(kind === 'rows' ? BrainRowsLayout : BrainCardsLayout, { ...section, sectionId: 's' })
  const shown = page.getByRole('listitem').first()
  await expect.element(shown).toBeVisible()
  return withoutBlanks(shown.element().textContent)
}

const status = { statusTag: { label: 'Office' }, priorityChip: 'First', trailingMeta: 'Gmail' }
const notes = { detail: 'Since May', warn: 'Seen twice' }
/**
 * Written with underscores, the second of the two spellings that readProfile accepts.
 */
const second = { zara_category_name: 'Clients', zara_confidence: 0.93 }

test.each<[Kind, object, readonly string[]]>([
  ['rows', { value: 'Builds', ordinal: 0 }, ['0', 'Builds']],
  [
    'rows',
    { value: 'Builds', label: 'Work', sensitive: true, ...notes },
    ['Work', 'Builds', 'Sensitive', 'Since May', 'Seen twice'],
  ],
  ['rows', { value: 'Builds', tags: ['Boats', 'Piers'], sensitive: true, ...second }, ['Boats', 'Piers']],
  [
    'rows',
    { value: 'Builds', label: 'Work', tags: ['Boats'], ...status, ...notes },
    ['Office', 'First', 'Builds', 'Gmail', 'Since May'],
  ],
  ['rows', { value: '<img src="x" onerror="x"><b>Builds</b>' }, ['<img src="x" onerror="x"><b>Builds</b>']],
  ['rows', { value: 'Clients', ...second }, ['Clients', 'Zara: Clients 93%']],
  [
    'cards',
    { title: 'Grace', meta: ['Client', 7], body: 'Decides', description: 'Soon' },
    ['Grace', 'Client', '7', 'Decides', 'Soon'],
  ],
  [
    'cards',
    { title: 'Pier', bullets: [{ name: 'Next', detail: 'roof' }, { name: 'Then' }] },
    ['Pier', '·', 'Next — roof', '·', 'Then'],
  ],
])('of the %s item %j the user sees %j', async (kind, item, texts) => {
  // Switched on for all cases, so a row with tags shows that its second opinion is left out by the
  // layout and not by the preference.
  applyConfirmed({ showZaraClassification: true })
  onTestFinished(() => applyConfirmed({ showZaraClassification: false }))
  // Equality makes absences count: the row with a status tag must show neither its label, its tags
  // nor its warning.
  expect(await showItem(kind, item)).toBe(withoutBlanks(texts.join('')))
})

test('a second opinion is compared with the user’s category, and shown only on request', async () => {
  expect(appPreferences.showZaraClassification).toBe(false)
  // The blank entry survives readProfile, which drops only empty strings, so the layout has to
  // cope with it.
  const card = { title: 'Grace', meta: [' Client ', 7, ' '], ...second }
  expect(await showItem('cards', card)).not.toContain('Zara')
  applyConfirmed({ showZaraClassification: true })
  onTestFinished(() => applyConfirmed({ showZaraClassification: false }))
  // The item is not shown anew; the change of the preference alone must bring the opinion up.
  await expect.element(page.getByText('Zara: Clients 93%')).toBeVisible()
  // The word boundary keeps "Clients", the name in the second opinion, from matching. The title
  // must name the card's own "Client".
  await expect.element(page.getByTitle(/Client\b/)).toBeVisible()
})
