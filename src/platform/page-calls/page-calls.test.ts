/*
 * Runs the calls between page and main process in real pages, from attaching to a reload after a
 * crash. `openPage` serves a page, attaches the calls to its session and loads it, while
 * `keepHost` leaves the page's `host` and its received `pushes` where later scripts find them.
 * Many tests share `page`, so their order matters: the number of loads, the list of pushes and
 * `sent` carry over from one test to the next.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { beforeAll, expect, test } from 'vitest'
import type { PageHost } from '#shared/bridge/page-host.ts'
import { type ServedPage, startServedPages } from '#tests/support/app/served-pages.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { attachPageCalls, type PageCalls } from './attach-page-calls.ts'

// What the page's own functions see.
declare const host: PageHost
declare const pushes: unknown[]
declare const document: {
  createElement(name: string): Record<string, unknown>
  body: { append(e: unknown): void }
}

type TestPage = ServedPage & Readonly<{ calls: PageCalls; sent: unknown[]; load(): Promise<void> }>

const ignore = () => undefined
const log = { debug: ignore, info: ignore, warn: ignore, error: ignore }

/** Runs in the page. Its listener calls back, as listeners do, while further messages wait. */
const keepHost = (given: PageHost) => {
  const page = globalThis as unknown as { host: PageHost; pushes: unknown[] }
  page.host = given
  page.pushes = []
  const askBack = async (_channel: string, payload: unknown) => {
    // A push is recorded only after an echo has returned it, so the list also depends on calls
    // that work while pushes arrive.
    page.pushes.push(await given.call('echo', [payload]))
  }
  given.listen(askBack as (channel: string, payload: unknown) => void)
}

let openPage: (name: string) => Promise<TestPage>
let page: TestPage

beforeAll(async () => {
  const uiFolder = join(temporaryFolder(), 'ui')
  mkdirSync(uiFolder)
  writeFileSync(join(uiFolder, 'index.html'), '<!doctype html><title>Page</title>')
  const { open } = await startServedPages({
    uiFolder,
    contentSecurityPolicy: "default-src 'self'",
    schemes: {},
    log,
  })
  openPage = async name => {
    const served = await open()
    const sent: unknown[] = []
    // Tells the loads apart: the shared page is `first 1` at the start, and later tests expect
    // `first 2` and `first 3`. An extra load in an earlier test would break them.
    let loads = 0
    const calls = await attachPageCalls(served.session, {
      loopback: served.loopback,
      log,
      pageScript: String(keepHost),
      // `none` is there to show that a key whose value is undefined still arrives as a key.
      startValues: () => ({ name: `${name} ${++loads}`, none: undefined, bytes: new Uint8Array([7]) }),
      call(channel, [value]) {
        if (channel === 'fail') throw new Error(`no ${value}`)
        // Leaves a call open for good, so that a load can happen while the page still waits.
        if (channel === 'never') return new Promise(() => undefined)
        if (channel === 'between pushes') {
          // One push goes out before the answer is returned, the other in a later turn, so the
          // answer lies between them.
          calls.push('text', 'before')
          setImmediate(() => calls.push('text', 'after'))
        }
        return channel === 'name' ? [name, value] : value
      },
      send: (_channel, args) => sent.push(...args),
    })
    const load = async () => {
      // Listens before it navigates, since the event could otherwise fire unheard and the load
      // would wait forever.
      const loaded = new Promise(resolve => served.session.on('Page.loadEventFired', resolve))
      const url = served.content.admit('/index.html', calls.beginLoad())
      await served.session.send('Page.navigate', { url })
      await loaded
    }
    await load()
    return { ...served, calls, sent, load }
  }
  page = await openPage('first')
})

test('ten thousand calls at once from each of two windows all get their own answer', async () => {
  const other = await openPage('second')
  const callOften = async (name: string) => {
    // Both windows number their calls alike, so the name in the answer shows whether one got the
    // other's, and the index shows whether two calls were swapped.
    const answers = await Promise.all(Array.from({ length: 10_000 }, (_, i) => host.call('name', [i])))
    return (answers as [string, number][]).filter(([from, value], i) => from === name && value === i).length
  }
  expect(await Promise.all([page.run(callOften, 'first'), other.run(callOften, 'second')])).toEqual([
    10_000, 10_000,
  ])
})

test('values arrive unchanged, even long ones', async () => {
  const differences = await page.run(async () => {
    // Far above the 131,072 bytes from which a part travels over the loopback server. The pattern
    // repeats every 251 bytes, which does not divide a chunk: a chunk of 262,144 bytes in the
    // wrong place would be off by 100 in the pattern and be noticed.
    const bytes = Uint8Array.from({ length: 3_000_000 }, (_, i) => i % 251)
    // 12 units repeated 50,000 times make 600,000, long enough for the codec to send the text as
    // bytes.
    const text = 'Grüße 漢字 🙂 '.repeat(50_000)
    const answer = (await host.call('echo', [
      { list: [undefined, null, ''], bytes, text, at: new Date(5) },
    ])) as {
      list: unknown[]
      bytes: Uint8Array
      text: string
      at: Date
    }
    return {
      missing: answer.list[0] !== undefined,
      null: answer.list[1] !== null,
      empty: answer.list[2] !== '',
      bytes: answer.bytes.length !== bytes.length || answer.bytes.some((byte, i) => byte !== bytes[i]),
      text: answer.text !== text,
      date: answer.at.getTime() !== 5,
    }
  })
  expect(Object.entries(differences).filter(([, differs]) => differs)).toEqual([])
})

test('a failed call does not affect other calls', async () => {
  const outcomes = await page.run(async () => {
    // The function is refused while the message is encoded, before a place in the outbox is
    // reserved, so no empty place holds back the calls around it.
    const calls = [host.call('fail', ['luck']), host.call('echo', ['fine']), host.call('echo', [() => 1])]
    const settled = await Promise.allSettled(calls)
    return settled.map(call => (call.status === 'fulfilled' ? call.value : call.reason.message))
  })
  expect(outcomes).toEqual(['no luck', 'fine', 'A function cannot cross between page and main process'])
})

test('calls arrive even if the browser drops callbacks, as it does for a page that the debugger pauses', async () => {
  const { run } = await openPage('held')
  const answer = await run(async () => {
    globalThis.queueMicrotask = () => undefined
    return host.call('echo', ['heard'])
  })
  expect(answer).toBe('heard')
})

test('long messages arrive even if the machine’s network changes, which cancels requests', async () => {
  const { run } = await openPage('travelling')
  const answer = await run(async () => {
    const ask = globalThis.fetch
    let requests = 0
    globalThis.fetch = async (...request) => {
      // Every odd request fails. The upload takes requests 1 and 2, the download of the echo 3 and
      // 4, hence the 4 below.
      if (++requests % 2 === 1) throw new TypeError('Failed to fetch')
      return ask(...request)
    }
    const text = await host.call('echo', ['x'.repeat(400_000)])
    return [(text as string).length, requests]
  })
  expect(answer).toEqual([400_000, 4])
})

test('short and long messages keep their order in both directions', async () => {
  // The two large sizes take the way over the loopback server, the small ones travel inside the
  // packet. Without reserved places, 2 and 3 would overtake them.
  const sizes = [1, 400_000, 2, 300_000, 3]
  for (const size of sizes) page.calls.push('text', 'x'.repeat(size))
  await page.run(sizes => {
    for (const size of sizes) host.send('bytes', [new Uint8Array(size)])
  }, sizes)
  const arrived = () => page.run(() => pushes.map(push => (push as string).length))
  await waitFor('all messages', async () => page.sent.length === 5 && (await arrived()).length === 5)
  expect(await arrived()).toEqual(sizes)
  expect(page.sent.map(bytes => (bytes as Uint8Array).length)).toEqual(sizes)
})

test('an answer is processed before a push that follows it', async () => {
  const { run } = await openPage('ordered')
  const order = await run(async () => {
    const order: unknown[] = []
    const arrived = Promise.withResolvers<void>()
    // Replaces the listener of `keepHost`, so the payloads are noted at once, without an echo.
    host.listen((_channel, payload) => {
      order.push(payload)
      if (payload === 'after') arrived.resolve()
    })
    // Each layer delays the answer by further microtasks. The push behind it must wait for a whole
    // new task, or `after` would be noted before `answer`.
    const callThrough = async (layers: number): Promise<unknown> =>
      layers > 0 ? await callThrough(layers - 1) : host.call('between pushes', ['answer'])
    order.push(await callThrough(20))
    await arrived.promise
    return order
  })
  expect(order).toEqual(['before', 'answer', 'after'])
})

test('messages that are sent while the debugger pauses a busy page arrive afterwards, in order', async () => {
  const { session, calls, run } = page
  // Earlier tests have left their pushes in the shared page, and the end of this one counts
  // exactly three.
  await run(() => void pushes.splice(0))
  await session.send('Debugger.enable')
  const paused = new Promise(resolve => session.on('Debugger.paused', resolve))
  // The pause takes hold at the next script that runs, which the evaluation supplies. That one
  // cannot finish while the page is held, so both are awaited only after the resume.
  const work = [session.send('Debugger.pause'), session.send('Runtime.evaluate', { expression: '0' })]
  await paused
  const texts = ['one', 'two', 'three']
  for (const text of texts) {
    calls.push('text', text)
    await nextTurn()
    // When this is answered, the message has arrived.
    if (text !== 'three') await session.send('Runtime.evaluate', { expression: '0' })
  }
  await session.send('Debugger.resume')
  await Promise.all(work)
  await waitFor('all texts', () => run(() => pushes.length === 3))
  expect(await run(() => pushes)).toEqual(texts)
  await session.send('Debugger.disable')
})

test('each load starts with new values, and gets no answers to calls of the previous one', async () => {
  const start = () => page.run(() => [host.startValues.name, 'none' in host.startValues, ...pushes])
  // The list may still hold pushes of earlier tests, so only the start values are looked for.
  // After the reload it is new and can be compared exactly.
  expect(await start()).toEqual(expect.arrayContaining(['first 1', true]))
  await page.run(() => void host.call('never', []))

  const loading = page.load()
  // `load` has already called `beginLoad` before its first await, so this push belongs to the new
  // page although the old one may still be there.
  page.calls.push('text', 'during the load')
  await loading
  expect(await page.run(() => host.call('echo', ['again']))).toBe('again')
  expect(await start()).toEqual(['first 2', true, 'during the load'])
})

test('a crashed page can be loaded and make calls again', async () => {
  const crashed = new Promise(resolve => page.session.on('Inspector.targetCrashed', () => resolve(undefined)))
  // The command may fail together with the page it crashes, which is no failure of the test.
  page.session.send('Page.crash').catch(ignore)
  await crashed
  // Nobody can receive this push, and it must not keep the next load from working.
  page.calls.push('text', 'lost')
  await page.load()
  expect(await page.run(async () => [host.startValues.name, await host.call('echo', [1])])).toEqual([
    'first 3',
    1,
  ])
})

test('frames of the page cannot see or use the connection', async () => {
  const seen = await page.run(() => {
    const frame = document.createElement('iframe')
    document.body.append(frame)
    const inner = frame.contentWindow as Record<string, unknown>
    const outer = globalThis as unknown as Record<string, unknown>
    // `host` exists in the outer page because `keepHost` put it there. The two bindings belong to
    // the isolated world, so even the page itself does not see them.
    return ['host', 'toMain', 'toPage'].map(name => [typeof outer[name], typeof inner[name]].join())
  })
  expect(seen).toEqual(['object,undefined', 'undefined,undefined', 'undefined,undefined'])
})
