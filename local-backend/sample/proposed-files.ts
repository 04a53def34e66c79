// Writes the files in which the agent proposes mail and events. Nothing happens until the user accepts them.

import { taggedFile } from './tagged-file.ts'

type Values = Readonly<Record<string, string>>

export const draftFile = (text: string, values: Values): string =>
  taggedFile('vedovud', {
    html: `<p>Hello,</p><p>${text}</p><p>Mara</p>`,
    text: `Hello,\n\n${text}\n\nMara`,
    'editor-draft': 'true',
    ...values,
  })

/** Proposes a new event or a change of one. Without `time`, the event keeps its time. */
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
