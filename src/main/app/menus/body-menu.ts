// Builds the menu for a right click in a window's content: on a picture, a text field, a link or a selection. It also
// works inside messages, whose pictures are saved with it.

import { getLogger } from '#main/foundation/logger.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import type { EditingCommand, MenuRequest, PlatformWindow } from '#platform/window-types.ts'
import { parseMailtoTo } from '#shared/mail/attachment-url.ts'
import { recordOf } from '#shared/outside-values.ts'
import { copyBodyImage, type ImageSources, saveBodyImage } from './image-actions.ts'
import { joinGroups, type RunningMenuItem, runWindowMenu } from './window-menu.ts'

type Surface = 'image' | 'editable' | 'link' | 'selection'

/** What "Copy link" copies to the clipboard. */
type LinkTarget = Readonly<{ kind: 'web' | 'mail'; text: string }>

/** Null outside the composer's text. `anchorHref` is null where there is no link. */
type ComposeLinkState = Readonly<{ anchorHref: string | null }> | null
/**
 * The page's own function receives these words as its first argument.
 */
type ComposeLinkAction = 'add' | 'edit' | 'remove'

/**
 * What the items do is handed in, so the template can be built and tested without a window.
 */
export type BodyMenuActions = Readonly<{
  saveImage(): unknown
  copyImage(): unknown
  copyLink(target: LinkTarget): unknown
  replaceMisspelling(suggestion: string): unknown
  changeLink(action: ComposeLinkAction): unknown
  edit(command: EditingCommand): unknown
}>

const TAG = '[BodyMenu]'
const log = getLogger('main')

export const installBodyContextMenu = (window: PlatformWindow, sources: ImageSources): void => {
  window.on('menuRequested', request => {
    // Nothing waits for this handler, so a failure has to be caught here or it would be an
    // unhandled rejection.
    popupBodyContextMenu(window, request, sources).catch((error: unknown) =>
      log.warn(`${TAG} menu failed`, error),
    )
  })
  log.info(`${TAG} installed`)
}

/**
 * Finds the surface, asks the composer if text can be edited there, builds the items, reports the
 * usage event and then shows the menu. A click that offers nothing ends before the page is asked
 * or anything is reported.
 */
export const popupBodyContextMenu = async (
  window: PlatformWindow,
  request: MenuRequest,
  sources: ImageSources,
): Promise<void> => {
  const surface = resolveBodyContextMenuSurface(request)
  if (!surface) return
  const { x, y } = request.place
  // Empty where there is no picture. The two items that use it exist only on the image surface,
  // which requires an address.
  const address = request.pictureAddress ?? ''
  // Must be known before the items are built, because it decides on the first group and on whether
  // undo and redo are enabled.
  const composeLink = surface === 'editable' ? await getComposeLinkMenuState(window, x, y) : null
  const items = buildBodyContextMenuTemplate(request, composeLink, {
    saveImage: () => saveBodyImage(window, request, address, sources),
    copyImage: () => copyBodyImage(window, request, address, sources),
    copyLink: target => copyLinkText(window, target),
    replaceMisspelling: suggestion => request.replaceWord(suggestion),
    // The position is sent again, because the state read before holds only the address of the link
    // and not its place.
    changeLink: action => void runComposeLinkMenuAction(window, action, x, y),
    edit: command => window.edit(command),
  })
  // Reported before the menu runs, so a menu that is closed without a pick counts too. The event
  // holds no address and no word of the text.
  trackEvent('mail_body_context_menu_shown', {
    surface,
    compose_link: nameComposeLink(composeLink),
    has_spelling_suggestions: request.suggestions.length > 0,
  })
  await runWindowMenu(window, items, request.place)
}

/**
 * The first match wins, so a link inside a text field is a field and a linked picture is a
 * picture. A link without a target, such as `/settings`, counts as a selection if text is
 * selected, and otherwise as nothing.
 */
export const resolveBodyContextMenuSurface = ({
  pictureAddress,
  isEditable,
  link,
  hasSelectedText,
}: MenuRequest): Surface | null => {
  if (pictureAddress) return 'image'
  if (isEditable) return 'editable'
  if (linkTargetOf(link)) return 'link'
  return hasSelectedText ? 'selection' : null
}

/**
 * Groups may be empty: a field without suggestions outside the composer starts with undo, and no
 * separator comes before it.
 */
export const buildBodyContextMenuTemplate = (
  request: MenuRequest,
  composeLink: ComposeLinkState,
  actions: BodyMenuActions,
): readonly RunningMenuItem[] => {
  // Determined for every surface, because a linked picture offers the link as well.
  const target = linkTargetOf(request.link)
  const copyLink = target ? [item('copyLink', 'link', () => actions.copyLink(target))] : []
  // Takes whether the command is possible and stores the opposite. Commands without this argument,
  // such as paste, stay enabled.
  const command = (name: EditingCommand, icon: RunningMenuItem['icon'], isEnabled = true) => ({
    ...item(name, icon, () => actions.edit(name)),
    disabled: !isEnabled,
  })
  const copy = command('copy', 'copy', request.canCopy)
  // The browser does not know everything that the composer can undo, such as an accepted text by the assistant.
  const hasOwnSteps = composeLink !== null

  switch (resolveBodyContextMenuSurface(request)) {
    case 'image':
      return joinGroups(
        [item('saveImage', 'download', actions.saveImage), item('copyImage', 'copy', actions.copyImage)],
        copyLink,
      )
    // A suggestion shows the word itself, while its action holds only the place: "the" and "ten"
    // become `suggestion0` and `suggestion1`.
    case 'editable':
      return joinGroups(
        composeLinkItems(composeLink, actions),
        request.suggestions.map((label, place) => ({
          ...item(`suggestion${place}`, 'spelling', () => actions.replaceMisspelling(label)),
          label,
        })),
        [
          command('undo', 'undo', hasOwnSteps || request.canUndo),
          command('redo', 'redo', hasOwnSteps || request.canRedo),
        ],
        [
          command('cut', 'cut', request.canCopy),
          copy,
          command('paste', 'paste'),
          command('pasteAndMatchStyle', 'pastePlain'),
        ],
        [command('selectAll', 'selectAll')],
      )
    // Both surfaces share one list. On a link without selected text, copy is shown but disabled;
    // on a mere selection, the group for the link is empty.
    case 'link':
    case 'selection':
      return joinGroups(copyLink, [copy])
    // `popupBodyContextMenu` returns before it gets here. A direct caller receives an empty menu.
    case null:
      return []
  }
}

const composeLinkItems = (
  state: ComposeLinkState,
  { changeLink }: BodyMenuActions,
): readonly RunningMenuItem[] => {
  if (!state) return []
  // Compared with null, because a link with an empty address is still a link that can be edited or
  // removed.
  if (state.anchorHref === null) return [item('addHyperlink', 'link', () => changeLink('add'))]
  return [
    item('editLink', 'edit', () => changeLink('edit')),
    item('removeLink', 'unlink', () => changeLink('remove')),
  ]
}

const item = (action: string, icon: RunningMenuItem['icon'], run: () => unknown): RunningMenuItem => ({
  action,
  icon,
  i18nKey: `main.contextMenu.${action}`,
  run,
})

/** Null for a link that has no meaning outside the page. */
const linkTargetOf = (link: string | null): LinkTarget | null => {
  // No base address is given, so a relative link yields null, as does an empty text. `URL.parse`
  // does not throw.
  const url = URL.parse(link ?? '')
  if (url?.protocol === 'http:' || url?.protocol === 'https:') return { kind: 'web', text: url.href }
  // Every other scheme is left to `parseMailtoTo`. Without a recipient, as in `mailto:?subject=x`,
  // there is no target.
  const recipient = url && parseMailtoTo(url.href)
  return recipient ? { kind: 'mail', text: recipient } : null
}

/**
 * A clipboard that fails is logged and does not reject. The copy is reported only after the write
 * has succeeded, and the log names the kind of link but not the link.
 */
const copyLinkText = async (window: PlatformWindow, { kind, text }: LinkTarget): Promise<void> => {
  try {
    await window.writeClipboard({ text })
  } catch (error) {
    return log.warn(`${TAG} link copy failed`, { kind }, error)
  }
  log.info(`${TAG} link copied`, { kind })
  trackEvent('mail_body_link_copied', { kind })
}

/** Asks the composer in the page about the link at this position. */
const getComposeLinkMenuState = async (
  window: PlatformWindow,
  x: number,
  y: number,
): Promise<ComposeLinkState> => {
  // A page that fails is treated like one without a composer: the editing commands still appear,
  // without the link items, and undo and redo depend on the browser alone.
  try {
    const state = await window.callGlobal('__vedovudComposeLinkMenuState', x, y)
    if (!state) return null
    const { anchorHref } = recordOf(state)
    // The answer comes from the page, so its type is checked. Anything but a string means that
    // there is no link here.
    return { anchorHref: typeof anchorHref === 'string' ? anchorHref : null }
  } catch (error) {
    log.warn(`${TAG} compose link consult failed`, error)
    return null
  }
}

/**
 * The caller does not wait for this, so a failure ends here as undefined instead of an unhandled
 * rejection.
 */
const runComposeLinkMenuAction = (
  window: PlatformWindow,
  action: ComposeLinkAction,
  x: number,
  y: number,
): Promise<unknown> =>
  window.callGlobal('__vedovudComposeLinkMenuAction', action, x, y).catch(() => undefined)

/**
 * Names the state for the usage event, with the same cases as `composeLinkItems`: nothing, a link
 * to add, or one to edit.
 */
const nameComposeLink = (state: ComposeLinkState): 'none' | 'add' | 'edit' => {
  if (!state) return 'none'
  return state.anchorHref === null ? 'add' : 'edit'
}
