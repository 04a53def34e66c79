import type { ScriptedImapServer } from '../mail-servers/scripted-imap-server.ts'

/** Returns the UIDs in a set such as "1:3,7:*". */
const pick = (uids: readonly number[], set: string): readonly number[] => {
  const runs = set.split(',').map(run => run.split(':').map(end => Number(end === '*' ? uids.at(-1) : end)))
  return uids.filter(uid => runs.some(ends => uid >= Math.min(...ends) && uid <= Math.max(...ends)))
}

/**
 * Fills the inbox of a scripted server with messages whose subject is their UID. A search finds all messages in its
 * range. The test may change `uids` (in rising order), `hiddenInSets`, and `unreadable`, at whose headers the server
 * refuses to go on.
 */
export const scriptInbox = (server: ScriptedImapServer, uids: readonly number[]) => {
  const inbox = { uids, hiddenInSets: new Set<number>(), unreadable: new Set<number>() }
  const rowOf = (uid: number, command: string): string => {
    const header = `Subject: ${uid}\r\n\r\n`
    const items = command.includes('[HEADER]') ? ` BODY[HEADER] {${header.length}}\r\n${header}` : ''
    return `* ${inbox.uids.indexOf(uid) + 1} FETCH (UID ${uid} FLAGS ()${items})`
  }
  server.answer(/^(SELECT|EXAMINE)/, () => [
    `* ${inbox.uids.length} EXISTS`,
    '* OK [UIDVALIDITY 1] Fine',
    `* OK [UIDNEXT ${(inbox.uids.at(-1) ?? 0) + 1}] Fine`,
    'OK Done',
  ])
  server.answer(/^UID SEARCH/, ({ text }) => [
    ['* SEARCH', ...pick(inbox.uids, text.split(' ').at(-1) ?? '')].join(' '),
    'OK Done',
  ])
  server.answer(/^UID FETCH/, ({ text }) => {
    const set = text.split(' ')[2] ?? ''
    const shown = pick(inbox.uids, set).filter(uid => set === `${uid}` || !inbox.hiddenInSets.has(uid))
    const refused = text.includes('[HEADER]') ? shown.findIndex(uid => inbox.unreadable.has(uid)) : -1
    if (refused >= 0) return [...shown.slice(0, refused).map(uid => rowOf(uid, text)), 'NO Cannot read it']
    return [...shown.map(uid => rowOf(uid, text)), 'OK Done']
  })
  server.answer(/^FETCH/, ({ text }) => {
    const positions = (text.split(' ')[1] ?? '').split(',').map(Number)
    return [...positions.map(position => rowOf(inbox.uids[position - 1] ?? 0, text)), 'OK Done']
  })
  server.answer(/^UID (STORE|EXPUNGE)/, ['OK Done'])
  return inbox
}
