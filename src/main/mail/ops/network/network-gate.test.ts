/*
 * Plays short scripts of signals and passing time against a `NetworkStateMonitor` on a manual
 * clock, then compares the final state, the number of probes and the reported stalls. Each script
 * gets its own clock and monitor, so no state carries over from one row to the next. The last test
 * runs the real fetch probe against a local backend instead.
 */
import { expect, test } from 'vitest'
import { startBackend } from '#tests/support/local-backend.ts'
import { manualClock } from '#tests/support/manual-clock.ts'
import { type NetworkSignal, NetworkStateMonitor } from './network-gate.ts'
import { createNetFetchProbe } from './network-probe.ts'

const quiet = () => {}
const logger = { debug: quiet, info: quiet, warn: quiet, error: quiet }

/**
 * The keys serve both as steps and, after "=", as verdicts of the probe. `ok` has no `isRecord`,
 * so it neither extends nor ends a run of pages.
 */
const SIGNALS: Readonly<Record<string, NetworkSignal>> = {
  ok: { kind: 'ok' },
  page: { kind: 'ok', isRecord: false },
  record: { kind: 'ok', isRecord: true },
  headers: { kind: 'ok', responseComplete: false },
  '4xx': { kind: 'http4xx', status: 404 },
  provider: { kind: 'provider5xx', status: 503 },
  '5xx': { kind: 'http5xx' },
  timeout: { kind: 'timeout' },
  network: { kind: 'network' },
  unread: { kind: 'read_failed' },
}

/**
 * Plays a script of steps: a signal, "up" or "down" from a window, seconds that pass, or "=" and what probes find from
 * now on.
 */
const play = async (script: string) => {
  const clock = manualClock()
  const stalls: number[] = []
  const gate = new NetworkStateMonitor({ logger, clock, onBootTransportStall: ms => stalls.push(ms) })
  let verdict = ''
  let probes = 0
  const probe = async (): Promise<NetworkSignal> => {
    probes += 1
    // A verdict without an entry, such as "hang", never settles, so only the watchdog can end that
    // probe.
    return SIGNALS[verdict] ?? new Promise(quiet)
  }
  for (const step of script.split(' ')) {
    const signal = SIGNALS[step]
    if (signal) gate.report(signal)
    else if (step === 'up' || step === 'down') gate.reportNavigator(step === 'up')
    else if (step === 'dispose') gate.dispose()
    else if (step.startsWith('=')) {
      // Only the first "=" step probes at once. Later ones change the verdict that the next probe
      // will find.
      verdict = step.slice(1)
      void gate.startProbe(probe)
    }
    // "headers" ends in "s" too: its `NaN` becomes 0.
    await clock.advance(step.endsWith('s') ? Number.parseInt(step, 10) * 1000 || 0 : 0)
  }
  return { state: gate.state(), probes, stalls }
}

// In "=network 60s", probes run at 0, 5 and so on up to 55 seconds, which makes 12. At 60 the
// grace is over, and the state falls to offline without another probe.
test.each([
  ['=ok 5xx 5xx', 'online', 1],
  ['=ok 5xx 5xx 5xx', 'degraded', 1],
  ['=ok 5xx 5xx 61s 5xx', 'online', 1],
  ['=ok 5xx 5xx 5xx ok headers headers', 'degraded', 1],
  ['=ok 5xx 5xx 5xx ok unread ok', 'degraded', 1],
  ['=ok 5xx 5xx 5xx 4xx provider', 'online', 1],
  ['=ok timeout timeout timeout timeout', 'degraded', 2],
  ['=ok network network 5s network', 'online', 3],
  ['=ok =network network', 'offline', 2],
  ['=ok =5xx network', 'online', 2],
  ['=ok =hang network 7s', 'online', 2],
  ['=ok =hang network 8s', 'offline', 2],
  ['=ok =hang network 8s 38s =ok 30s', 'online', 4],
  ['=ok =network network 60s =ok 30s 90s', 'online', 5],
  ['=ok =network network headers 90s', 'online', 2],
  ['=ok =network network dispose 90s', 'offline', 2],
  ['=ok down 90s', 'offline', 1],
  ['=ok down up', 'recovering', 1],
  ['=ok down ok up', 'recovering', 1],
  ['=ok up', 'online', 1],
  ['=ok page page headers page record', 'recovering', 1],
  ['=ok page page page record record', 'online', 1],
  ['=ok page page record page record', 'online', 1],
  ['=ok down up timeout', 'offline', 1],
  ['=network up timeout', 'recovering', 1],
  ['=network up 5xx', 'offline', 1],
  ['=network network 59s', 'unknown', 12],
  ['=network 60s', 'offline', 12],
  ['ok network', 'offline', 0],
  ['network 60s', 'offline', 0],
])('%s: %s after %i probes', async (script, state, probes) => {
  expect(await play(script)).toMatchObject({ state, probes })
})

test('a network that came up late is reported once', async () => {
  // The stall counts from the first probe, not from the start: that fails at 3 s, the retry at 8 s
  // fails too, and the one at 13 s succeeds, which gives 10 s.
  expect((await play('3s =network 7s =ok 10s ok')).stalls).toEqual([10_000])
  expect((await play('=ok ok')).stalls).toEqual([])
})

test('any answer to the probe proves the network, and no cache can give it', async () => {
  const backend = await startBackend({ messagesPerMailbox: 20 })
  const clock = manualClock()
  const probe = createNetFetchProbe(() => `${backend.origins.default}/robots.txt?a=1`, logger, clock)
  const { signal } = new AbortController()
  backend.faults.plan('GET /robots.txt', { answer: { status: 503 } })
  backend.faults.plan('GET /robots.txt', { heldUntil: new Promise(quiet) })
  expect(await probe(signal)).toEqual({ kind: 'ok' })
  const hanging = probe(signal)
  // The time may pass only once the request has arrived, or the count of two below would not be
  // certain.
  await backend.requests.waitFor('GET /robots.txt', 2)
  await clock.advance(5000)
  expect(await hanging).toEqual({ kind: 'timeout' })
  expect(new Set(backend.requests.all.map(({ query }) => query.get('_vdvprobe'))).size).toBe(2)
  await backend.close()
  expect(await probe(signal)).toEqual({ kind: 'network' })
})
