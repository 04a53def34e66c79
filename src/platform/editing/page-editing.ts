// Does what a browser's own menu would do with the text and pictures of a page. That menu also offers browser
// functions, so it never shows: the application is told of each request and draws a menu of its own.

import type { Protocol } from 'devtools-protocol'
import type { ProtocolSession } from '../browser/protocol.ts'
import { UI_ORIGIN } from '../content/answer-page-request.ts'
import type { LoopbackServer } from '../content/loopback-server.ts'
import type { ClipboardContent, EditingCommand, MenuRequest } from '../window-types.ts'
import { PLATFORM_WORLD } from '../windows/frame-guard.ts'
import type { Page } from '../windows/pages.ts'
import { type MenuDetails, watchMenuRequests } from './menu-requests-page.ts'

export type EditingServices = Readonly<{
  loopback: LoopbackServer
  suggestWords: (word: string) => Promise<readonly string[]>
}>

export type PageEditing = Readonly<{
  edit(command: EditingCommand): Promise<void>
  writeClipboard(content: ClipboardContent): Promise<void>
  callGlobal(name: string, args: readonly unknown[]): Promise<unknown>
}>

/**
 * Bits of the protocol's `modifiers` field, so they can be added: Ctrl with Shift is 2 + 8 = 10.
 */
const [CTRL, SHIFT] = [2, 8]
/**
 * The keys for undo and redo. An editor with steps of its own receives only keys when the browser has nothing to undo
 * or redo.
 */
const HISTORY_KEYS: Partial<Record<EditingCommand, Partial<Protocol.Input.DispatchKeyEventRequest>>> = {
  undo: { key: 'z', code: 'KeyZ', modifiers: CTRL },
  redo: { key: 'Z', code: 'KeyZ', modifiers: CTRL + SHIFT },
}

/**
 * The browser globals that the two clipboard functions reach through `globalThis`. Only types
 * stand here, so nothing of this has to exist where the functions' source text is run.
 */
type ClipboardPage = Readonly<{
  navigator: Readonly<{
    clipboard: Readonly<{ writeText(text: string): Promise<void>; write(items: object[]): Promise<void> }>
  }>
  ClipboardItem: new (content: Readonly<Record<string, unknown>>) => object
  Image: new () => { src: string; naturalWidth: number; naturalHeight: number; decode(): Promise<void> }
  OffscreenCanvas: new (
    width: number,
    height: number,
  ) => {
    getContext(kind: '2d'): { drawImage(picture: object, x: number, y: number): void }
    convertToBlob(): Promise<Blob>
  }
}>

// These run in the page. They are sent there as source text, so they use nothing from outside but their arguments.
const writeText = (text: string) =>
  (globalThis as unknown as ClipboardPage).navigator.clipboard.writeText(text)

/**
 * Puts a picture of whatever type the browser can decode on the clipboard as PNG: it is fetched,
 * decoded, drawn on a canvas and encoded again. A JPEG of 40 by 30 pixels becomes a PNG of the
 * same size.
 */
const writePicture = async (address: string) => {
  const page = globalThis as unknown as ClipboardPage
  const picture = new page.Image()
  // Drawing from an object URL keeps the canvas readable. A picture loaded directly from another
  // origin would taint it, and `convertToBlob` would fail.
  picture.src = URL.createObjectURL(await (await fetch(address)).blob())
  try {
    // Until this is done the natural size may still be 0. It rejects for data that is no picture,
    // and the object URL is released in either case.
    await picture.decode()
  } finally {
    URL.revokeObjectURL(picture.src)
  }
  const canvas = new page.OffscreenCanvas(picture.naturalWidth, picture.naturalHeight)
  canvas.getContext('2d').drawImage(picture, 0, 0)
  // `convertToBlob` without options encodes as PNG, which has to match the type named in the item.
  await page.navigator.clipboard.write([
    new page.ClipboardItem({ 'image/png': await canvas.convertToBlob() }),
  ])
}

/**
 * Not an arrow function, because the protocol passes the object of `objectId` as `this`. A name
 * that holds no function gives undefined, not an error.
 */
const callGlobalFunction = function (this: Record<string, unknown>, name: string, args: unknown[]) {
  const named = this[name]
  return typeof named === 'function' ? named(...args) : undefined
}

export const openPageEditing = async (
  { session: page, targetId }: Page,
  { loopback, suggestWords }: EditingServices,
  requested: (request: MenuRequest) => void,
): Promise<PageEditing> => {
  /**
   * Calls a function in the page as if the user had just pressed a key there: otherwise the page may not use the
   * clipboard.
   */
  const call = async (
    target: Readonly<{ executionContextId: number } | { objectId: string }>,
    called: (...args: never[]) => unknown,
    args: readonly unknown[],
    session = page,
  ): Promise<unknown> => {
    // The function travels as source text and its arguments as JSON, so neither closures nor
    // binary data get across. With `executionContextId` it runs in that world; with `objectId` it
    // runs where that object lives.
    const { result, exceptionDetails } = await session.send('Runtime.callFunctionOn', {
      ...target,
      functionDeclaration: String(called),
      arguments: args.map(value => ({ value })),
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    })
    // An exception or a rejected promise in the page arrives as an ordinary result, so it is
    // turned into an error here.
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value
  }

  // The world is requested for each call, because its context ends with the document. The target
  // id of a page also names its main frame.
  const callInOwnWorld = async (called: (...args: never[]) => unknown, args: readonly unknown[]) => {
    const world = { frameId: targetId, worldName: PLATFORM_WORLD }
    const { executionContextId } = await page.send('Page.createIsolatedWorld', world)
    return call({ executionContextId }, called, args)
  }

  const writeClipboard = async (content: ClipboardContent): Promise<void> => {
    if ('text' in content) return void (await callInOwnWorld(writeText, [content.text]))
    const { picture } = content
    // The arguments of a call are JSON, so the page gets an address instead of the bytes. The
    // address is served only while `writePicture` runs, and the header lets a page of `UI_ORIGIN`
    // read the response.
    const served = loopback.serve(async (_request, response) => {
      response.writeHead(200, {
        'Access-Control-Allow-Origin': UI_ORIGIN,
        'Content-Type': content.type ?? '',
      })
      response.end(picture)
    })
    try {
      await callInOwnWorld(writePicture, [served.address])
    } finally {
      served.stop()
    }
  }

  /** Reads a picture as the browser has loaded it, without asking its server again. */
  const readPicture = async (frame: ProtocolSession, url: string) => {
    const { frameTree } = await frame.send('Page.getResourceTree')
    const found = findResource(frameTree, url)
    if (!found) throw new Error('The page has no such picture')
    const { content, base64Encoded } = await frame.send('Page.getResourceContent', {
      frameId: found.frameId,
      url,
    })
    // Binary content comes as base64, while a text format such as SVG may come as plain text.
    return { picture: Buffer.from(content, base64Encoded ? 'base64' : 'utf8'), type: found.mimeType }
  }

  // Watches one session, and calls itself for each target attached below it, so that nested frames
  // are covered too. `findOffset` tells where this session's frame stands in the whole page.
  const watchFrame = async (frame: ProtocolSession, findOffset: () => Promise<Offset>): Promise<void> => {
    frame.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      // Runs when a menu is requested, not when the frame attaches, since the frame may have moved
      // by then. With the outer frame at (100, 50) and the inner at (10, 20) in it, a click at (5,
      // 5) is reported at (115, 75).
      const findInnerOffset = async () => {
        const [outer, inner] = await Promise.all([findOffset(), findFrame(frame, targetInfo.targetId)])
        return { x: outer.x + inner.x, y: outer.y + inner.y }
      }
      // The frame may be gone again before this has begun.
      watchFrame(frame.attached(sessionId), findInnerOffset).catch(() => undefined)
    })
    frame.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      // The event reports every binding of the session, not just this one.
      if (name !== 'requestMenu') return
      const details = JSON.parse(payload) as MenuDetails
      const { word, x, y, pictureAddress, ...others } = details
      const report = async () => {
        // The request waits for both results, so slow suggestions delay the menu. Without a word
        // none are asked for.
        const [offset, suggestions] = await Promise.all([findOffset(), word ? suggestWords(word) : []])
        requested({
          ...others,
          pictureAddress,
          place: { x: offset.x + x, y: offset.y + y },
          suggestions,
          async replaceWord(text) {
            const selectWord = () => (globalThis as unknown as { selectMenuWord(): boolean }).selectMenuWord()
            // The context id is valid only in the session that reported it, hence `frame`. The
            // inserted text replaces the selection, so nothing may be inserted when the word could
            // not be selected.
            if (await call({ executionContextId }, selectWord, [], frame))
              await page.send('Input.insertText', { text })
          },
          readPicture: () => readPicture(frame, pictureAddress ?? ''),
        })
      }
      // The page is gone by now, and its menu with it.
      report().catch(() => undefined)
    })
    // The listeners above are in place before these commands go out, so no early request is lost.
    // `runImmediately` covers the document that is already there, and the registration covers
    // later ones.
    await Promise.all([
      frame.send('Page.enable'),
      frame.send('Runtime.enable'),
      frame.send('Runtime.addBinding', { name: 'requestMenu', executionContextName: PLATFORM_WORLD }),
      frame.send('Page.addScriptToEvaluateOnNewDocument', {
        source: `(${watchMenuRequests})()`,
        worldName: PLATFORM_WORLD,
        runImmediately: true,
      }),
    ])
  }
  await watchFrame(page, async () => ({ x: 0, y: 0 }))

  return {
    // The browser carries out the entry in `commands`. For commands other than undo and redo the
    // spread adds nothing, so the event names no key.
    edit: command =>
      page.send('Input.dispatchKeyEvent', {
        type: 'rawKeyDown',
        ...HISTORY_KEYS[command],
        commands: [command],
      }),
    writeClipboard,
    async callGlobal(name, args) {
      // Without `returnByValue` this gives a handle to the global object of the page's own world,
      // where the page's scripts define their functions.
      const { result } = await page.send('Runtime.evaluate', { expression: 'globalThis' })
      const objectId = result.objectId ?? ''
      try {
        return await call({ objectId }, callGlobalFunction, [name, args])
      } finally {
        // The handle would keep the object alive. The caller does not wait for the release, which
        // may fail when the document is gone.
        page.send('Runtime.releaseObject', { objectId }).catch(() => undefined)
      }
    },
  }
}

type Offset = Readonly<{ x: number; y: number }>

/** Returns where a frame of another origin stands in its page. */
const findFrame = async (owner: ProtocolSession, frameId: string): Promise<Offset> => {
  await owner.send('DOM.enable')
  const { backendNodeId } = await owner.send('DOM.getFrameOwner', { frameId })
  const { model } = await owner.send('DOM.getBoxModel', { backendNodeId })
  // The content box is given as four corners, beginning with the top left. Borders and padding are
  // thereby included: a frame at 100 with a border of 2 has its content at 102.
  const [x = 0, y = 0] = model.content
  return { x, y }
}

type Resource = Readonly<{ frameId: string; mimeType: string }>

/**
 * Searches a frame's own resources before those of its child frames, by exact address. The frame
 * id is returned as well, because the content can only be requested together with it.
 */
const findResource = (
  { frame, resources, childFrames = [] }: Protocol.Page.FrameResourceTree,
  url: string,
): Resource | undefined => {
  const own = resources.find(resource => resource.url === url)
  if (own) return { frameId: frame.id, mimeType: own.mimeType }
  return childFrames.map(child => findResource(child, url)).find(Boolean)
}
