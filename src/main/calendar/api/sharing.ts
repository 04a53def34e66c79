// Lists and changes who may see the user's main calendars.

import { isRecord } from '#shared/outside-values.ts'
import { filledText, wireList, wireText, wordOf } from '#shared/read-fields.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import type {
  ShareCalendarParams,
  SharingAccount,
  SharingMutationResult,
  SharingPermission,
  SharingPermissionChange,
  SharingPermissionList,
  SharingPlatform,
  SharingRole,
} from '#shared/types/calendar-accounts.ts'
import { CalendarApiError } from './errors.ts'
import { _envelopeData, type CalendarApi, logCall, readAnswer, readDeletion } from './transport.ts'

const PATH = '/api/ai-calendar/sharing/permissions'

/** The providers' names for each role, in lower case. */
const PROVIDER_ROLES: ReadonlyMap<string, SharingRole> = new Map([
  ['none', 'none'],
  ['freebusyread', 'freeBusyRead'],
  ['freebusyreader', 'freeBusyRead'],
  ['limitedread', 'limitedRead'],
  ['read', 'read'],
  ['reader', 'read'],
  ['write', 'write'],
  ['writer', 'write'],
  ['owner', 'write'],
])

/**
 * Each method sends its request, has the answer checked and then parses it. Listing and revoking
 * name the account in the query, while sharing and updating name it in the body. An empty or
 * missing address is left out in both places.
 */
export const sharing = ({ transport }: CalendarApi) => ({
  async listSharingPermissions({ accountEmail }: SharingAccount = {}): Promise<SharingPermissionList> {
    const action = 'listSharingPermissions'
    const client = await transport.get(action, PATH, { account_email: accountEmail || undefined })
    const list = parseSharingPermissionsResponse(_envelopeData(readAnswer(client, action)))
    // The account is logged as a hash, so lines about the same account can be matched without
    // showing its address.
    logCall('info', 'sharing_permissions', {
      account: shortHash(list.accountEmail) ?? 'none',
      entries: list.permissions.length,
      editable: list.editable,
    })
    return list
  },

  /** The provider itself stores the permission, so it holds in other clients too. */
  async shareCalendar({ email, role, accountEmail }: ShareCalendarParams): Promise<SharingMutationResult> {
    const action = 'shareCalendar'
    const client = await transport.post(action, PATH, {
      body: { email, role, ...accountField(accountEmail) },
    })
    const envelope = readAnswer(client, action)
    // Logged once the answer has been checked, but before the entry is read. The line can
    // therefore appear although the call then fails for lack of an entry. The guest's address is
    // not part of it.
    logCall('info', action, { role })
    return _readSharingMutation(envelope, action)
  },

  async updateSharingPermission(change: SharingPermissionChange): Promise<SharingMutationResult> {
    const { permissionId, role, accountEmail } = change
    const action = 'updateSharingPermission'
    const body = { role, ...accountField(accountEmail) }
    const client = await transport.put(action, permissionPath(permissionId), { body })
    const envelope = readAnswer(client, action)
    logCall('info', action, { role })
    return _readSharingMutation(envelope, action)
  },

  async revokeSharingPermission({
    permissionId,
    accountEmail,
  }: SharingAccount & Readonly<{ permissionId: string }>): Promise<void> {
    const action = 'revokeSharingPermission'
    const query = { account_email: accountEmail || undefined }
    // Nothing is returned, so the caller has to list again to see what is left.
    readDeletion(await transport.delete(action, permissionPath(permissionId), query), action)
    logCall('info', `${action} ok`)
  },
})

/**
 * Ids come from the providers and can contain "/" or "?". Unencoded, they would change the path or
 * start a query.
 */
const permissionPath = (id: string): string => `${PATH}/${encodeURIComponent(id)}`

/**
 * Returns an empty object rather than a key with undefined, so spreading it adds nothing to the
 * body.
 */
const accountField = (address: string | undefined) => (address ? { account_email: address } : {})

/**
 * Fails even after a reported success when the entry is missing or has no id, because the result
 * promises an entry that can be changed further.
 */
const _readSharingMutation = (
  envelope: Parameters<typeof _envelopeData>[0],
  action: string,
): SharingMutationResult => {
  const data = _envelopeData(envelope)
  const permission = parseSharingPermission(data.permission)
  if (!permission) throw new CalendarApiError(`${action}: server returned no permission entry`)
  return { accountEmail: wireText(data.account_email), permission }
}

/**
 * Does not fail on a strange answer. If the root is no object, the result is an empty list that
 * cannot be edited and has no platform.
 */
const parseSharingPermissionsResponse = (root: unknown): SharingPermissionList => {
  const list = isRecord(root) ? root : {}
  return {
    accountEmail: wireText(list.account_email),
    permissions: wireList(list.permissions).flatMap(entry => parseSharingPermission(entry) ?? []),
    // Counts as read-only unless the server says otherwise. A mistake there can be corrected, while the opposite one
    // would lose changes.
    editable: list.editable === true,
    platform: parsePlatform(list.platform),
  }
}

/**
 * "Gmail" is put in lower case and becomes "google". A name that is neither Google nor Outlook,
 * such as "caldav", gives null.
 */
const parsePlatform = (value: unknown): SharingPlatform | null => {
  const name = wireText(value).toLowerCase()
  return name === 'gmail' ? 'google' : (wordOf(['google', 'outlook'] as const, name) ?? null)
}

/**
 * An entry without an id is dropped, since updating and revoking address it by that id. The flags
 * have different defaults: `isRemovable` is true unless the server sends false, while the other
 * two need an explicit true.
 */
const parseSharingPermission = (entry: unknown): SharingPermission | null => {
  if (!isRecord(entry)) return null
  const id = filledText(entry.id)
  if (!id) return null
  return {
    id,
    role: normaliseProviderSharingRole(entry.role),
    email: filledText(entry.email) ?? null,
    name: filledText(entry.name) ?? null,
    isOrgDefault: entry.is_org_default === true,
    isRemovable: entry.is_removable !== false,
    isInsideOrganization: entry.is_inside_organization === true,
    // Unknown roles are left out. Read as "none", they would be offered to the user.
    allowedRoles: wireList(entry.allowed_roles).flatMap(role => PROVIDER_ROLES.get(roleText(role)) ?? []),
  }
}

/**
 * An unknown role is shown as "none", so the entry stays in the list without claiming any access.
 */
const normaliseProviderSharingRole = (value: unknown): SharingRole =>
  PROVIDER_ROLES.get(roleText(value)) ?? 'none'

/**
 * The keys of PROVIDER_ROLES are in lower case, so each lookup has to go through here: " WRITER "
 * becomes "writer", which is found as write.
 */
const roleText = (value: unknown): string => wireText(value).trim().toLowerCase()
