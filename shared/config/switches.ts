/**
 * All settings that are only on or off, with their defaults. Their places in the stored preferences and all
 * of their operations follow from a line here.
 */
export const SWITCHES = {
  autoLoadRemoteImages: false,
  aiWriteAutoOpenOnReply: true,
  calendarDezarudGroupChatEnabled: true,
  aiWriteV2Enabled: true,
  sidebarGmailFoldersExpanded: false,
  sidebarOutlookFoldersExpanded: true,
  conversationViewEnabled: true,
  showZaraClassification: true,
  showZaraSemanticSearch: true,
  showOneClickTidy: true,
  showFolderChips: true,
} as const

export type SwitchName = keyof typeof SWITCHES

export const SWITCH_NAMES = Object.keys(SWITCHES) as readonly SwitchName[]

type OperationOf<Verb extends string, Name extends string> = `${Verb}${Capitalize<Name>}`

/** Names the operation of a setting, such as `getShowFolderChips` for `showFolderChips`. */
export const operationOf = <Verb extends 'get' | 'set', Name extends string>(verb: Verb, name: Name) =>
  `${verb}${name.charAt(0).toUpperCase()}${name.slice(1)}` as OperationOf<Verb, Name>

/** Makes an entry for each switch, under the name of its operation. */
export const forEachSwitch = <Verb extends 'get' | 'set', Entry>(
  verb: Verb,
  createEntry: (name: SwitchName, operation: OperationOf<Verb, SwitchName>) => Entry,
) =>
  Object.fromEntries(
    SWITCH_NAMES.map(name => {
      const operation = operationOf(verb, name)
      return [operation, createEntry(name, operation)]
    }),
  ) as { readonly [Name in SwitchName as OperationOf<Verb, Name>]: Entry }
