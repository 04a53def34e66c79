import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, reactive } from 'vue'
import ToastHost from '#renderer/components/toast-host.vue'
import { boxAtRest } from '#tests/support/page/box-at-rest.ts'
import { mouse } from '#tests/support/page/mouse.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import SignatureEditor from './signature-editor.vue'

type FetchedPicture = Readonly<{ bytes: Uint8Array; mimeType: string }>

const MIB = 2 ** 20
const editor = page.getByRole('textbox', { name: 'Your signature' })
const editorElement = () => editor.element() as HTMLElement
const pictureIn = () => editorElement().querySelector('img')
const plainTextOf = (element: Element) => element.textContent.replaceAll('\u00a0', ' ')

const showEditor = async (
  html: string,
  {
    fetchPicture,
    ...props
  }: Readonly<{
    fetchPicture?: (url: string) => Promise<FetchedPicture>
    maxLength?: number
    allowImages?: boolean
    allowColors?: boolean
  }> = {},
) => {
  await page.viewport(640, 480)
  openPageBridge({
    mail: {
      fetchSignatureImage: async ({ url }) => {
        if (!fetchPicture) throw new Error('No picture is expected')
        return { success: true, data: await fetchPicture(url) }
      },
    },
  })
  const host = reactive({ html, isOverLimit: false, published: 0 })
  showComponent(() => [
    h('div', { style: 'padding: 60px 20px' }, [
      h(SignatureEditor, {
        placeholder: 'Your signature',
        modelValue: host.html,
        overLimit: host.isOverLimit,
        'onUpdate:modelValue': (next: string) => {
          host.html = next
          host.published++
        },
        'onUpdate:overLimit': (isOver: boolean | undefined) => {
          host.isOverLimit = isOver === true
        },
        ...props,
      }),
    ]),
    h(ToastHost),
  ])
  return host
}

/** Draws noise, which no format can make small. */
const drawNoise = async (width: number, height: number, type: string, opacity = 255): Promise<Blob> => {
  const pixels = new ImageData(width, height)
  for (let start = 0; start < pixels.data.length; start += 65_536)
    crypto.getRandomValues(pixels.data.subarray(start, start + 65_536))
  for (let alpha = 3; alpha < pixels.data.length; alpha += 4) pixels.data[alpha] = opacity
  const canvas = new OffscreenCanvas(width, height)
  canvas.getContext('2d')?.putImageData(pixels, 0, 0)
  return canvas.convertToBlob({ type, quality: 0.9 })
}

const chooseFile = async (name: string, type: string, ...parts: BlobPart[]) => {
  await page.getByRole('button', { name: 'Insert picture' }).click()
  const input = page.getByLabelText('Choose a file…').element() as HTMLInputElement
  const transfer = new DataTransfer()
  transfer.items.add(new File(parts, name, { type }))
  input.files = transfer.files
  input.dispatchEvent(new Event('change'))
}

const paste = (flavours: Readonly<Record<string, string>>) => {
  const clipboardData = new DataTransfer()
  for (const [type, text] of Object.entries(flavours)) clipboardData.setData(type, text)
  editorElement().dispatchEvent(
    new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }),
  )
}

test('a long text from a page is laid out once, not after each of its words', async () => {
  const host = await showEditor('')
  editorElement().focus()
  const changes = new MutationObserver(() => {})
  changes.observe(editorElement(), { childList: true, subtree: true })
  paste({ 'text/html': '<p><span class="a">a</span> <span style="color: red">b</span></p>'.repeat(100) })
  expect(changes.takeRecords().length).toBeLessThan(200)
  expect(host.html).toContain('<p>a b</p>')
})

test('a photograph of 8 MiB becomes a small JPEG, and a transparent logo stays PNG', async () => {
  const host = await showEditor('<p>Ada</p>')
  const photo = await drawNoise(1600, 1200, 'image/jpeg')
  const padding = new Uint8Array(8 * MIB - photo.size)
  await chooseFile('<b>"me".jpg', 'image/jpeg', photo, padding)
  await expect.poll(pictureIn).not.toBeNull()
  const image = pictureIn() as HTMLImageElement
  await image.decode()
  expect(image.src).toMatch(/^data:image\/jpeg;base64,/)
  expect(image.src.length * 0.75).toBeLessThanOrEqual(300 * 1024)
  expect([image.naturalWidth, image.naturalHeight]).toEqual([267, 200])
  expect([image.alt, host.html]).toEqual(['<b>"me".jpg', editorElement().innerHTML])
  image.remove()

  await chooseFile('logo.png', 'image/png', await drawNoise(1200, 200, 'image/png', 90))
  await expect.poll(pictureIn).not.toBeNull()
  const logo = pictureIn() as HTMLImageElement
  await logo.decode()
  expect(logo.src).toMatch(/^data:image\/png;base64,/)
  expect(logo.naturalWidth).toBeLessThanOrEqual(600)
})

test('a drawing becomes a picture that can be saved and that every mail program shows', async () => {
  await showEditor('<p>Ada</p>')
  const circle = '<circle cx="20" cy="10" r="9" fill="red"/>'
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="40" height="20">${circle}</svg>`
  await chooseFile('logo.svg', 'image/svg+xml', svg)
  await expect.poll(pictureIn).not.toBeNull()
  expect(pictureIn()?.src).toMatch(/^data:image\/png;base64,/)
  await pictureIn()?.decode()
  expect(pictureIn()).toMatchObject({ naturalWidth: 40, naturalHeight: 20 })
})

test('a file that is too large or no picture is refused, and the text stays as it was', async () => {
  const host = await showEditor('<p>Ada <b>Lindholm</b></p>')
  await chooseFile('large.jpg', 'image/jpeg', new Uint8Array(9 * MIB))
  await expect.element(page.getByText(/larger than 8 MB/)).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await chooseFile('notes.png', 'image/png', 'These are my notes')
  await expect.element(page.getByText(/could not be read as a picture/)).toBeVisible()
  expect([editorElement().innerHTML, host.published]).toEqual(['<p>Ada <b>Lindholm</b></p>', 0])
})

test('a picture from the web is inserted, unless it fails or the card was closed', async () => {
  const small = new Uint8Array(await (await drawNoise(40, 20, 'image/png')).arrayBuffer())
  const late = Promise.withResolvers<FetchedPicture>()
  const asked: string[] = []
  await showEditor('<p>Ada</p>', {
    fetchPicture: async url => {
      asked.push(url)
      if (url.includes('late')) return late.promise
      return { bytes: small, mimeType: url.includes('page') ? 'text/html' : 'image/png' }
    },
  })
  const address = page.getByLabelText('Address on the web')
  const insertFrom = async (typed: string) => {
    await address.fill(typed)
    await userEvent.keyboard('{Enter}')
  }
  const open = () => page.getByRole('button', { name: 'Insert picture' }).click()

  await open()
  await insertFrom('x.test/late.png')
  await userEvent.keyboard('{Escape}')
  late.resolve({ bytes: small, mimeType: 'image/png' })
  await open()
  for (const refused of ['https://ada:secret@x.test/a.png', 'file:///a.png', 'x.test/page']) {
    await insertFrom(refused)
    await expect.element(page.getByRole('alert').getByText(/^No picture could be loaded/)).toBeVisible()
    await insertFrom('')
    await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
  }
  expect(pictureIn()).toBeNull()
  await insertFrom('x.test/our%20logo.png?size=1')
  await expect.element(address).not.toBeInTheDocument()
  expect(pictureIn()?.src).toBe(`data:image/png;base64,${small.toBase64()}`)
  expect(pictureIn()?.alt).toBe('our logo.png')
  expect(asked).toEqual([
    'https://x.test/late.png',
    'https://x.test/page',
    'https://x.test/our%20logo.png?size=1',
  ])
})

test('foreign HTML changes nothing around the editor and is not published', async () => {
  const around = document.body.appendChild(document.createElement('p'))
  onTestFinished(() => around.remove())
  const readStyles = () =>
    [document.documentElement, document.body, around].map(element => {
      const styles = getComputedStyle(element)
      // Sizes are left out, because the editor itself makes the page higher.
      return [...styles]
        .filter(name => !/size|height|origin/.test(name))
        .map(name => styles.getPropertyValue(name))
    })
  await page.viewport(640, 480)
  const before = readStyles()
  const sheet = 'body, p, * { color: red !important; font-family: serif; opacity: 0.5 } p { position: fixed }'
  const host = await showEditor(
    `<style>${sheet}</style><form action="javascript:alert(1)"><p onclick="alert(1)">Ada</p><input name="id"></form>`,
  )
  await expect.element(page.getByText('Ada')).toBeVisible()
  expect(readStyles()).toEqual(before)
  expect(host.published).toBe(0)
  await expect.element(page.getByText('3 / 2,000')).toBeVisible()
  expect(editorElement().innerHTML).not.toMatch(/onclick|javascript/)
})

test('typing stops at the limit; deleting and pasting do not', async () => {
  const host = await showEditor('<b>12345</b>', { maxLength: 5 })
  await editor.click()
  await userEvent.keyboard('{End}6')
  expect(host.published).toBe(0)
  await userEvent.keyboard('{Backspace}5')
  expect([plainTextOf(editorElement()), host.isOverLimit]).toEqual(['12345', false])
  paste({ 'text/plain': '<6>\r\n78' })
  expect(host.html).toContain('&lt;6&gt;<br>78')
  expect(host.isOverLimit).toBe(true)
  await userEvent.keyboard('{Control>}a{/Control}9')
  expect([plainTextOf(editorElement()), host.isOverLimit]).toEqual(['9', false])
})

const PASTED = `<html><body><!--StartFragment--><style>p { color: red }</style><form><input></form>
<p class="x" style="color: red" onclick="alert(1)">One
<mark>two</mark> <a href="javascript:alert(1)">three</a><img src="data:," alt="four"></p><!--EndFragment--></body></html>`

test.each([
  [true, '<p>One<br>two <a href="blocked:alert(1)">three</a><img src="data:," alt="four"></p>'],
  [false, '<p>One<br>two <a href="blocked:alert(1)">three</a></p>'],
])('what is pasted keeps its structure but not its look; pictures: %s', async (allowImages, expected) => {
  const host = await showEditor('', { allowImages })
  await editor.click()
  paste({ 'text/html': PASTED, 'text/plain': 'not this' })
  expect(host.html).toBe(expected)
  paste({})
  expect(host.published).toBe(1)
})

test.each([
  ['a document', '<b style="font-weight: normal" id="docs-internal-guid-1"><p>One</p></b>', '<p>One</p>'],
  ['hidden text', '<p>One<span style="display: none">two</span></p>', '<p>One</p>'],
  ['a chat', '<p>One <img src="https://x.test/1.png" alt="🎉"></p>', '<p>One 🎉</p>'],
  ['a sent mail', '<div id="vedovud-signature"><p>One</p></div>', '<div><p>One</p></div>'],
])('what is pasted says and shows what it did there: %s', async (_source, pasted, expected) => {
  const host = await showEditor('')
  await editor.click()
  paste({ 'text/html': pasted })
  expect(host.html).toBe(expected)
})

test('a pasted text keeps its blanks between bold words and what is written next', async () => {
  await showEditor('<p><b>Ada</b></p>')
  await editor.click()
  await userEvent.keyboard('{End}')
  paste({ 'text/plain': ' of the ' })
  await userEvent.keyboard('sales')
  expect(plainTextOf(editorElement())).toBe('Ada of the sales')
})

test('the user can type below a pasted table', async () => {
  const host = await showEditor('')
  await editor.click()
  const table = '<table><tbody><tr><td>One</td></tr></tbody></table>'
  paste({ 'text/html': table })
  await userEvent.keyboard('Two')
  expect(host.html).toBe(`${table}<div>Two</div>`)
})

test.each([
  '<p>Ada',
  '<p style="font-family: Georgia; font-size: 20px; color: red;">Ada',
  '<p>Ada <a href="https://x.test">Lindholm</a>',
])('what is pasted into a line looks like the line: %s', async line => {
  const host = await showEditor(`${line}</p>`)
  await editor.click()
  await userEvent.keyboard('{End}')
  paste({ 'text/html': '<b>at</b> Falk' })
  expect(host.html).toBe(`${line}<b>at</b> Falk</p>`)
})

test('after a move within the editor, what is dropped still comes without its own look', async () => {
  const host = await showEditor('<p>Ada</p><p>Falk</p>')
  const { left: clientX, top: clientY } = await boxAtRest(() => page.getByText('Ada').element())
  const dispatch = (target: Element, type: string, dataTransfer = new DataTransfer()) =>
    target.dispatchEvent(
      new DragEvent(type, { bubbles: true, cancelable: true, clientX, clientY, dataTransfer }),
    )
  // A moved text leaves the page, and gets no "dragend" event.
  const moved = page.getByText('Falk').element()
  dispatch(moved, 'dragstart')
  moved.remove()
  expect(dispatch(editorElement(), 'drop')).toBe(true)

  const foreign = new DataTransfer()
  foreign.setData('text/html', '<p style="color: red">One</p>')
  expect(dispatch(editorElement(), 'drop', foreign)).toBe(false)
  expect(host.html).toContain('One')
  expect(host.html).not.toContain('red')
})

test('a selected picture is resized by its corner or to a share of its size, and Escape only deselects it', async () => {
  const source = `data:image/png;base64,${new Uint8Array(await (await drawNoise(200, 100, 'image/png')).arrayBuffer()).toBase64()}`
  const host = await showEditor(`<p>Ada</p><p><img src="${source}" alt="logo"></p>`)
  const outerKeys: string[] = []
  const onKeydown = ({ key }: KeyboardEvent) => outerKeys.push(key)
  document.body.addEventListener('keydown', onKeydown)
  onTestFinished(() => document.body.removeEventListener('keydown', onKeydown))

  await page.getByRole('img', { name: 'logo' }).click()
  await page.getByRole('button', { name: '50%' }).click()
  expect(pictureIn()?.width).toBe(100)
  await expect.element(page.getByText('100 × 50')).toBeVisible()

  const { right, bottom } = await boxAtRest(() => pictureIn())
  await mouse('press', right, bottom)
  await mouse('move', right + 30, bottom)
  await mouse('move', right + 60, bottom)
  await mouse('release', right + 60, bottom)
  expect(pictureIn()?.width).toBe(160)
  expect(host.html).toBe(editorElement().innerHTML)

  page.getByRole('button', { name: '50%' }).element().focus()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('button', { name: '50%' })).not.toBeInTheDocument()
  await expect.element(editor).toHaveFocus()
  expect(outerKeys).toEqual([])
  await page.getByRole('img', { name: 'logo' }).click()
  await userEvent.keyboard('{Delete}')
  expect(pictureIn()).toBeNull()
  await expect.element(page.getByRole('button', { name: '50%' })).not.toBeInTheDocument()
})

test('a format shows as chosen before anything is typed in it', async () => {
  await showEditor('Ada')
  await editor.click()
  const bold = page.getByRole('button', { name: 'Bold' })
  await bold.click()
  await expect.element(bold).toHaveAttribute('aria-pressed', 'true')
  await userEvent.keyboard('{ControlOrMeta>}b{/ControlOrMeta}')
  await expect.element(bold).toHaveAttribute('aria-pressed', 'false')
})

test('a color that was picked with the keys leaves the keys in the text', async () => {
  await showEditor('Ada')
  await editor.click()
  page.getByRole('button', { name: 'Text color' }).element().focus()
  await userEvent.keyboard('{Enter}')
  const red = page.getByRole('button', { name: 'Red' })
  await expect.element(red).toBeVisible()
  red.element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(editor).toHaveFocus()
})

test('formatting and links change the selected text', async () => {
  const host = await showEditor('<p>Ada at Falk</p>')
  await editor.click()
  await userEvent.dblClick(editor, { position: { x: 20, y: 24 } })
  expect(getSelection()?.toString()).toBe('Ada')
  await page.getByRole('button', { name: 'Bold' }).click()
  await page.getByRole('button', { name: 'Text color' }).click()
  await page.getByRole('button', { name: 'Red' }).click()
  await page.getByRole('button', { name: 'Insert link' }).click()
  await userEvent.keyboard('ada@x.test{Enter}')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  const link = editorElement().querySelector('a') as HTMLElement
  expect([link.textContent, link.getAttribute('href')]).toEqual(['Ada', 'mailto:ada@x.test'])
  expect(getComputedStyle(link.firstElementChild ?? link).fontWeight).toBe('700')
  expect(host.html).toMatch(/rgb\(191, 34, 51\)/)

  // The button closes the card that a click on the link has opened.
  await page.getByText('Ada').click()
  await expect.element(page.getByRole('dialog', { name: 'Edit link' })).toBeVisible()
  await page.getByRole('button', { name: 'Insert link' }).click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
})

test('only a text with colours of its own lies on white paper in the dark theme', async () => {
  document.documentElement.dataset.theme = 'dark'
  onTestFinished(() => void delete document.documentElement.dataset.theme)
  await showEditor('<p>Railing</p>', { allowColors: false })
  const { backgroundColor, color } = getComputedStyle(editorElement())
  expect([backgroundColor, color]).toEqual(['rgba(0, 0, 0, 0)', 'rgb(237, 237, 239)'])
})

test('the hint of an empty text stands where the language of the UI begins to write', async () => {
  document.body.dir = 'rtl'
  onTestFinished(() => document.body.removeAttribute('dir'))
  await showEditor('')
  const direction = () => getComputedStyle(editorElement()).direction
  expect(direction()).toBe('rtl')
  await editor.click()
  await userEvent.keyboard('Yours')
  await expect.poll(direction).toBe('ltr')
})
