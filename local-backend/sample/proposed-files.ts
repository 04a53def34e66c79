// What the agent proposes in a file. Nothing is sent or entered until the user does it.

import { taggedFile } from './tagged-file.ts'

type Values = Readonly<Record<string, string>>

export const draftFile = (text: string, values: Values): string =>
  taggedFile('vedovud', {
    html: `<p>Hello,</p><p>${text}</p><p>Mara</p>`,
    text: `Hello,\n\n${text}\n\nMara`,
    'editor-draft': 'true',
    ...values,
  })

/** A new event, or the change of one. Without a time it stays where it is. */
export const eventFile = (
  values: Values,
  time?: Readonly<{ start: string; lengthMs: number; timeZone: string }>,
): string =>
  taggedFile('qorcal', {
    ...values,
    ...(time && {
      'start-time': time.start,
      'end-time': String(Temporal.PlainDateTime.from(time.start).add({ milliseconds: time.lengthMs })),
      'time-zone-name': time.timeZone,
    }),
  })
