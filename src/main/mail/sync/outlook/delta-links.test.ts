/*
 * Runs the fetching of delta links against a local backend with planned answers and a clock that
 * the tests move. One test follows a folder from its first failure through a refused retry to its
 * recovery, and the other lets a link arrive while a request for it is under way. Both change the
 * live `progress` object directly, since the functions work on it in place.
 */
import { expect, test, vi } from 'vitest'
import { ok, refusal } from '#local-backend/answers.ts'
import { trackingService } from '#main/foundation/tracking/service.ts'
import { openLiveInbox } from '#tests/support/mailbox/open-live-inbox.ts'
import {
  _fetchOutlookDeltaLink,
  _outlookHasMissingBootstrapDeltaLinks,
  storeDeltaLink,
} from './delta-links.ts'

const LINKS_ROUTE = 'POST /api/vu-zodar/outlook/delta-links'
const HALF_AN_HOUR_MS = 30 * 60_000

test('only missing links are asked for, and a folder that got none is tried again after half an hour', async () => {
  const { sync, accountId, progress, backend, clock, readSavedProgress } = await openLiveInbox('outlook')
  const track = vi.spyOn(trackingService, 'track')
  const mint = () => _fetchOutlookDeltaLink(sync, accountId, progress)
  const isDue = () => _outlookHasMissingBootstrapDeltaLinks(sync, accountId, progress)
  // Two links go missing, while the inbox link stays and `historyId` is emptied, so the call must
  // also restore the mirror from `kept.inbox`.
  const { archive: _archive, drafts: _drafts, ...kept } = progress.folderDeltaLinks ?? {}
  Object.assign(progress, {
    historyId: null,
    folderDeltaLinks: kept,
    outlookDeltaPageTokens: { drafts: 'old' },
  })

  const partly = ok({ delta_links: { drafts: 'https://drafts' }, failed_folders: ['archive'] })
  backend.faults.plan(LINKS_ROUTE, { answer: partly })
  await mint()
  expect(await readSavedProgress()).toMatchObject({
    historyId: kept.inbox,
    folderDeltaLinks: { ...kept, drafts: 'https://drafts' },
    outlookFailedDeltaFolders: ['archive'],
  })
  // The saved token belonged to a walk from the earlier link, so it goes when the new link for
  // drafts is stored.
  expect(progress).not.toHaveProperty('outlookDeltaPageTokens')
  clock.advance(HALF_AN_HOUR_MS - 1)
  expect(isDue()).toBe(false)
  // The clock now stands before the time of the last try. Such a time does not count as recent, so
  // a clock that is set back cannot block the retry.
  clock.advance(-2 * HALF_AN_HOUR_MS)
  expect(isDue()).toBe(true)

  // Adds up to exactly half an hour since the failure: (30 min - 1 ms) - 60 min + (60 min + 1 ms).
  // The retry is due at that point.
  clock.advance(2 * HALF_AN_HOUR_MS + 1)
  backend.faults.plan(LINKS_ROUTE, { answer: refusal(400, 'refused') })
  await mint()
  // The refused retry puts the folder back on the failed list, and its start time was noted
  // beforehand, so the next half hour begins at once.
  expect([progress.outlookFailedDeltaFolders, isDue()]).toEqual([['archive'], false])

  clock.advance(HALF_AN_HOUR_MS)
  await mint()
  expect(progress).toMatchObject({
    folderDeltaLinks: { archive: expect.any(String) },
    outlookFailedDeltaFolders: [],
  })
  // The first request was made while the inbox was opened, before the links were removed.
  const asked = backend.requests
    .to(LINKS_ROUTE)
    .slice(1)
    .map(request => request.json())
  expect(asked).toMatchObject([
    { folders: ['drafts', 'archive'] },
    { folders: ['archive'] },
    { folders: ['archive'] },
  ])
  expect(
    track.mock.calls.filter(([name]) => name === 'mail_delta_links_retry').map(call => call[1]),
  ).toMatchObject([
    { reason: 'interval', outcome: 'error', retried: 1, recovered: 0, failed_again: 1 },
    { reason: 'interval', outcome: 'ok', retried: 1, recovered: 1, failed_again: 0 },
  ])
})

test('links that come late replace none that a first page may rely on', async () => {
  const { sync, accountId, progress, backend } = await openLiveInbox('outlook')
  const { archive: first = '', inbox = '', ...others } = progress.folderDeltaLinks ?? {}
  // The inbox link survives only in `historyId`. It is copied back before the request, so the late
  // answer cannot replace it either.
  Object.assign(progress, { historyId: inbox, folderDeltaLinks: others })
  const later = { archive: 'https://later', inbox: 'https://later' }
  backend.faults.plan(LINKS_ROUTE, { answer: ok({ delta_links: later }) })
  const asking = _fetchOutlookDeltaLink(sync, accountId, progress)
  // The request has left by then, and its answer needs a turn of the event loop.
  await new Promise(resolve => setImmediate(resolve))
  storeDeltaLink(progress, 'archive', first)
  await asking
  expect(progress).toMatchObject({ historyId: inbox, folderDeltaLinks: { archive: first, inbox } })
})
