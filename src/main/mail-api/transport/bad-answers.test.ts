/*
 * Sends each listed API call against each listed bad answer and expects a rejection with the
 * matching error. The backend is told what to answer just before each call, so every pair is
 * tested separately. The closing count of requests shows that a failed call is not repeated.
 */
import { expect, test } from 'vitest'
import { type Answer, json } from '#local-backend/answers.ts'
import type { Endpoint } from '#local-backend/router.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import type { EmailApiService } from '../email-api-service.ts'

const SETTINGS = '/api/vu-zodar/settings'
const THREADS = '/api/vu-zodar/threads'

const account = { accountId: 'gmail-a@x.example', platform: 'gmail' }
const thread = { ...account, threadId: 'thread' }
const arrivals = { platform: 'gmail', accountEmail: 'a@x.example', arrivals: [] }

/**
 * Some endpoints appear more than once because several methods read or write the same settings.
 * The reconcile call must name at least one id: an empty list returns without a request, so it
 * would not reject.
 */
const REQUESTS: readonly [Endpoint, (api: EmailApiService) => Promise<unknown>][] = [
  [`POST ${THREADS}/snooze`, api => api.snoozeThread({ ...thread, snoozedUntil: '2027-01-01T08:00:00Z' })],
  [`POST ${THREADS}/unsnooze`, api => api.unsnoozeThread(thread)],
  [`GET ${THREADS}/snoozed`, api => api.listSnoozedThreads(account)],
  [`POST ${THREADS}/snooze/acknowledge`, api => api.acknowledgeSnooze(thread)],
  [
    `POST ${THREADS}/snooze/reconcile`,
    api => api.reconcileSnoozeThreads({ ...account, threadIds: ['thread'] }),
  ],
  [`GET ${SETTINGS}`, api => api.getPromoSignatureSettings()],
  [`GET ${SETTINGS}`, api => api.getUnifiedCategorySettings()],
  [`GET ${SETTINGS}`, api => api.getCloudNotificationSettings()],
  [`PUT ${SETTINGS}`, api => api.updatePromoSignatureSettings({})],
  [`PATCH ${SETTINGS}/unified_category_settings`, api => api.updateUnifiedCategorySettings({})],
  [`PATCH ${SETTINGS}/notification_settings`, api => api.setEnhancedNotificationsEnabled(true)],
  [`DELETE ${SETTINGS}/notification_settings/device`, api => api.resetDeviceNotificationSettings()],
  [
    'POST /api/velmora-agent/notification-classifications',
    api => api.getNotificationClassifications(arrivals),
  ],
]

const notificationSettings = { default_mode: 'all', accounts: {} }
/** Everything that a request above could need, except for the success status. */
const tempting = { settings: { notification_settings: notificationSettings }, states: {}, threads: [] }

/**
 * Bodies without a `status` field look like a success, so only the HTTP status can reveal them, as
 * with the arrays at 409 and 500. In the last case the body is a failed envelope, whose own code
 * takes precedence over `HTTP_500`. The 404 must not surface as an HTTP status, since callers
 * would take it to mean that the mail is gone.
 */
const ANSWERS: readonly [Answer, error: object][] = [
  [
    { status: 502, headers: { 'content-type': 'text/html' }, body: '<h1>Bad gateway</h1>' },
    { code: 'HTTP_502', status: 502 },
  ],
  [{ status: 200 }, { name: 'MailApiError', code: undefined }],
  [json(tempting, 400), { name: 'VURaziError', errorCode: 'HttpStatusError', code: 'HTTP_400' }],
  [json(tempting, 404), { code: 'http_404', status: -1, httpStatus: undefined }],
  [json([], 409), { code: 'HTTP_409', status: 409 }],
  [json([], 500), { code: 'HTTP_500', status: 500 }],
  [json({ status: 1, error: 'snooze_reconcile_unavailable' }, 500), { code: 'snooze_reconcile_unavailable' }],
]

test('no request about snoozed mail or settings treats a bad answer as success', async () => {
  const { api, backend } = await openMailApi()
  for (const [endpoint, request] of REQUESTS) {
    for (const [answer, error] of ANSWERS) {
      // Planned inside the inner loop, as each call needs its own answer.
      backend.faults.plan(endpoint, { answer })
      // The second argument of `expect` names the pair that failed, which the loops would
      // otherwise hide.
      await expect(request(api), `${endpoint} ${JSON.stringify(answer)}`).rejects.toMatchObject(error)
    }
  }
  // 13 calls times 7 answers make 91 requests. A retry, or a call that rejects without asking the
  // server, would change the number.
  expect(backend.requests.all).toHaveLength(REQUESTS.length * ANSWERS.length)
})
