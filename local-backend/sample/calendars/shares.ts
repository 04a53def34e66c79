// The people with whom the sample user shares their main calendars from the start.

import { BROTHER, ELIF, JONAS, TOM } from '../recent/people.ts'
import type { SampleContact } from '../records.ts'

export type ShareRole = 'none' | 'freeBusyRead' | 'limitedRead' | 'read' | 'write'

type PersonShare = Readonly<{ person: SampleContact; role: ShareRole }>

export const SAMPLE_SHARES: Readonly<Record<'gmail' | 'outlook', readonly PersonShare[]>> = {
  gmail: [
    { person: TOM, role: 'write' },
    { person: BROTHER, role: 'freeBusyRead' },
  ],
  outlook: [
    { person: ELIF, role: 'write' },
    { person: JONAS, role: 'limitedRead' },
  ],
}
