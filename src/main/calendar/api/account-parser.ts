// Reads the server's calendars and accounts. Entries that cannot be read are left out, and nothing throws.

import { isRecord } from '#shared/outside-values.ts'
import {
  filledText,
  omitUndefined,
  stringsIn,
  type WireRecord,
  wireBoolean,
  wireList,
  wordOf,
} from '#shared/read-fields.ts'
import type {
  CalendarAccount,
  CalendarAccountList,
  CalendarEntry,
  ColorCapability,
  ColorWriteResult,
} from '#shared/types/calendar-accounts.ts'
import type { CalendarSource } from '#shared/types/calendar-event.ts'
import { parseSource } from './event-parser.ts'
import { payloadOf } from './transport.ts'

type Owner = Readonly<{ accountId: string; platform: CalendarSource }>

const COLOR_STATES = ['ok', 'reconnect_required', 'not_supported'] as const
const COLOR_WRITE_OUTCOMES = [
  'ok',
  'reconnect_required',
  'forbidden',
  'not_found',
  'not_supported',
  'error',
] as const

/** `owner` supplies what the row does not contain itself. */
export const parseCalendarEntry = (raw: unknown, owner: Owner): CalendarEntry | null => {
  if (!isRecord(raw)) return null
  const id = filledText(raw.id)
  if (!id) return null
  const platform = parseSource(raw.platform) ?? owner.platform
  return omitUndefined({
    id,
    accountId: filledText(raw.account_id) ?? owner.accountId,
    name: filledText(raw.name) ?? id,
    color: filledText(raw.color),
    isPrimary: raw.is_primary === true,
    // Older servers list only the user's own calendars, and do not send this field.
    isOwner: raw.is_owner !== false,
    isActuallyOwned: wireBoolean(raw.is_actually_owned),
    isSelected: isShown(raw),
    enumerationStatus: filledText(raw.enumeration_status),
    platform,
    canEdit: wireBoolean(raw.can_edit),
    canCreate: canCreateIn(raw, platform),
    canDelete: wireBoolean(raw.can_delete),
    canInvite: raw.can_invite === true,
    canReply: raw.can_reply === true,
  })
}

/** Whether the user has chosen to show the calendar. A subscription has no such setting at its provider, only ours. */
const isShown = ({ is_selected: ticked, is_visible: visible, platform }: WireRecord): boolean | undefined =>
  wireBoolean(ticked) ?? (platform === 'caldav' || platform === 'ics' ? wireBoolean(visible) : undefined)

const canCreateIn = (raw: WireRecord, platform: CalendarSource): boolean | undefined => {
  if (raw.is_deleted === true) return false
  const role = platform === 'google' ? filledText(raw.access_role) : undefined
  return wireBoolean(raw.can_create) ?? (role === undefined ? undefined : ['owner', 'writer'].includes(role))
}

export const parseCalendarAccount = (raw: unknown): CalendarAccount | null => {
  if (!isRecord(raw)) return null
  const accountId = filledText(raw.id)
  if (!accountId) return null
  const platform = parseSource(raw.platform) ?? 'google'
  return omitUndefined({
    id: accountId,
    platform,
    email: filledText(raw.email) ?? '',
    displayName: filledText(raw.display_name) ?? '',
    isPrimary: raw.is_primary === true,
    calendars: wireList(raw.calendars).flatMap(
      entry => parseCalendarEntry(entry, { accountId, platform }) ?? [],
    ),
    colorWriteCapability: parseColorCapability(raw.color_write_capability),
    eventColorCapability: parseColorCapability(raw.event_color_capability),
    outOfOffice: outOfOfficeOf(filledText(raw.out_of_office)),
  })
}

/** "no_decline" is the only restriction. Any other word stands for full support. */
const outOfOfficeOf = (support: string | undefined): CalendarAccount['outOfOffice'] => {
  if (!support) return null
  return support === 'no_decline' ? support : 'full'
}

const parseColorCapability = (raw: unknown): ColorCapability | undefined => {
  if (!isRecord(raw)) return undefined
  const scopeKeys = stringsIn(raw.scope_keys)
  return omitUndefined({
    status: wordOf(COLOR_STATES, raw.status) ?? 'not_supported',
    scopeKeys: scopeKeys.length > 0 ? scopeKeys : undefined,
    scopeRequired: filledText(raw.scope_required),
    message: filledText(raw.message),
  })
}

export const parseCalendarAccountList = (envelope: WireRecord): CalendarAccountList => {
  const payload = payloadOf(envelope)
  return {
    accounts: wireList(payload.accounts).flatMap(account => parseCalendarAccount(account) ?? []),
    defaultAccountId: filledText(payload.default_account_id) ?? null,
    sourcesConnected: payload.sources_connected === true,
  }
}

/** Reads the result of a colour change. The provider applies its nearest colour, which is then the calendar's. */
export const _readColorWriteResult = (answer: unknown): ColorWriteResult => {
  if (!isRecord(answer)) return { status: 'error' }
  const message = filledText(answer.message)
  // Some refusals have the form that all other requests use.
  if (typeof answer.status !== 'string')
    return omitUndefined({ status: answer.status === 0 ? 'ok' : 'error', message } as const)
  const status = wordOf(COLOR_WRITE_OUTCOMES, answer.status) ?? 'error'
  if (status !== 'ok') return omitUndefined({ status, message })
  const data = isRecord(answer.data) ? answer.data : {}
  const applied = isRecord(data.provider_response) ? data.provider_response : {}
  const color = [applied.backgroundColor, applied.hexColor, data.color].map(filledText).find(Boolean)
  return omitUndefined({ status, message, color })
}
