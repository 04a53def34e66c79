/*
 * Checks describeDeliveredFile without a page, first with a table of names and the view expected
 * for each, then with a second locale for the label. Both tests share one global i18n instance, so
 * the second has to restore the locale that it changes.
 */
import { expect, onTestFinished, test } from 'vitest'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { describeDeliveredFile } from './delivered-file.ts'

test("a file shows its name, its kind and the agent's description", () => {
  // A name splits at its last dot, so "archive.tar.gz" gives "archive.tar" and "gz". ".env" has
  // nothing before its dot and "v1.2/README" has a slash after it, so both stay whole.
  const cases = [
    [
      { name: 'archive.tar.gz', description: ' All plans ' },
      'archive.tar',
      'gz',
      'Archive · All plans',
      false,
    ],
    [{ name: '.env' }, '.env', '', '', true],
    [{ name: 'notes.' }, 'notes', '', '', true],
    [{ name: 'v1.2/README' }, 'v1.2/README', '', '', true],
    [{ name: 'Plan.xyz' }, 'Plan', 'xyz', '', true],
    [{ name: 'Offer.vedovud', kind: 'vedovud' }, 'Offer', 'vedovud', 'VEDOVUD', true],
    [{ name: 'Build.SKILL' }, 'Build', 'skill', 'Skill', false],
  ] as const
  for (const [file, base, extension, about, previewable] of cases) {
    const view = describeDeliveredFile({ path: file.name, ...file })
    expect(view).toMatchObject({
      base,
      extension,
      about,
      isSkill: extension === 'skill',
      file: { previewable },
    })
  }
})

test("the kind of a file is in the user's language", () => {
  i18n.global.setLocaleMessage('de-DE', {
    agent: { card: { fileKind: { spreadsheet: 'Tabelle' } } },
  } as never)
  i18n.global.locale.value = 'de-DE'
  // Registered before the assertion, so the locale also returns when that fails.
  onTestFinished(() => {
    i18n.global.locale.value = 'en-US'
  })
  const kindOf = (name: string) => describeDeliveredFile({ name, path: name }).about
  // "Tabelle" comes from a translated key, "PDF" from the names that no locale changes.
  expect(['Fees.xlsx', 'Fees.pdf'].map(kindOf)).toEqual(['Tabelle', 'PDF'])
})
