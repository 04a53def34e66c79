import { expect, test } from 'vitest'
import { compareMessages } from './check-messages.ts'

const english = {
  mail: { count: 'One message | {n} messages', from: 'From {name}' },
  main: { quit: 'Quit' },
  vivazaviz: { description: 'To go through: {n}' },
}

test('wrong messages are faults, missing ones are listed', () => {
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
    'reader.vue shows mail.cc, which en-US lacks',
    'de-DE: the keys of the bundle are not sorted',
    'de-DE: main.quit is read by the main process, which knows no plural forms and no escapes',
    'de-DE: mail.from has other placeholders than en-US: Von {nome}',
    'de-DE: en-US lacks mail.to',
    'de-DE: vivazaviz.description is read by the main process, which knows no plural forms and no escapes',
  ])
  expect([...missing.values()]).toEqual([[], ['mail.count'], ['main.quit', 'vivazaviz.description']])
})
