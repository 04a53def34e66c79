/*
 * Feeds `compareMessages` small bundles written here, so the results do not depend on the real
 * translations. The expected lists are exact, which makes the order of faults part of the test:
 * first the used keys that English lacks, then language by language the sorting and the single
 * messages.
 */
import { expect, test } from 'vitest'
import { compareMessages } from './check-messages.ts'
import { parseGlossary } from './glossary.ts'

/**
 * Its keys are sorted and its texts keep the rules, so English itself adds no fault.
 */
const english = {
  mail: { count: 'One message | {n} messages', from: 'From {name}' },
  main: { quit: 'Quit' },
  vivazaviz: { description: 'To go through: {n}' },
}

test('wrong messages are reported as faults, and missing ones are listed', () => {
  // In German, `main` stands before `mail`, which breaks the order. "Beenden | Schließen" has an
  // allowed number of forms but belongs to the main process.
  const { faults, missing } = compareMessages(
    {
      'en-US': english,
      'de-DE': {
        main: { quit: 'Beenden | Schließen' },
        mail: { from: 'Von {nome}', to: 'An' },
        vivazaviz: { description: 'Eine | {n} zu prüfen' },
      },
      'ru-RU': { mail: { count: '{n} письмо | {n} письма | {n} писем', from: 'От {name}' } },
    },
    new Map([
      ['mail.from', 'reader.vue'],
      ['mail.cc', 'reader.vue'],
    ]),
  )
  expect(faults).toEqual([
    'reader.vue shows mail.cc, which is missing in en-US',
    'de-DE: the keys of the bundle are not sorted',
    'de-DE: main.quit is read by the main process, which supports no plural forms and no escapes',
    'de-DE: mail.from has other placeholders than en-US: Von {nome}',
    'de-DE: mail.to does not exist in en-US',
    'de-DE: vivazaviz.description is read by the main process, which supports no plural forms and no escapes',
  ])
  // One list per language in the order of the bundles: English, German, Russian.
  expect([...missing.values()]).toEqual([[], ['mail.count'], ['main.quit', 'vivazaviz.description']])
})

test('only Arabic has four plural forms', () => {
  const count = 'One | {n} messages | {n} messages | {n} messages'
  const bundles = { 'en-US': english, 'ar-EG': { mail: { count } }, 'ru-RU': { mail: { count } } }
  expect(compareMessages(bundles).faults).toEqual([
    `ru-RU: mail.count has more than 3 plural forms: ${count}`,
  ])
})

test('a translation must use the glossary’s word for a term', () => {
  // The rule row has no word to look for, so any Korean translation of "Rule" passes.
  const glossary = parseGlossary(`
Left out: \`mail.militaryDraft\`. Placeholders such as \`{name}\` stay.

## ko-KR: Korean

| English | ko-KR       | Looked for      |
| ------- | ----------- | --------------- |
| draft   | 초안        | 초안, 임시 저장 |
| mailbox | 메일함      | 메일함          |
| rule    | 규칙        |                 |

## de-DE: German

| English | de-DE | Looked for |
|---|---|---|
| draft | Entwurf | entwurf, entwürf |
`)
  // "Drafts" and "mailboxes" count as the terms despite their plural, but "draft.txt", "{draft}"
  // and "drafty" do not. "ENTWÜRFE" passes because case is ignored.
  const bundles = {
    'en-US': {
      mail: {
        drafts: 'Drafts of both mailboxes',
        file: 'Open draft.txt or {draft}, drafty as it is',
        militaryDraft: 'The draft',
        rule: 'Rule',
        saved: 'Draft saved',
      },
    },
    'ko-KR': {
      mail: {
        drafts: '두 계정의 임시 메일',
        file: '{draft} 열기',
        militaryDraft: '징병',
        rule: '법',
        saved: '임시 저장됨',
      },
    },
    'de-DE': { mail: { drafts: 'ENTWÜRFE', saved: 'Konzept gespeichert' } },
  }
  expect(compareMessages(bundles, new Map(), glossary).faults).toEqual([
    'ko-KR: mail.drafts should say 초안 or 임시 저장 for "draft": 두 계정의 임시 메일',
    'ko-KR: mail.drafts should say 메일함 for "mailbox": 두 계정의 임시 메일',
    'de-DE: mail.saved should say entwurf or entwürf for "draft": Konzept gespeichert',
  ])
})
