// The folders that every provider has in some form, and the names by which the providers know them.

import type { Folder } from '#shared/types/account.ts'
import { GMAIL_SYNTHETIC_ARCHIVE_ID } from './folder-ids.ts'

/** Ids and well-known names in lower case. The first name of each row is the one that requests carry as a hint. */
const NAMES = {
  inbox: ['inbox'],
  starred: ['starred', 'flagged'],
  important: ['important'],
  drafts: ['drafts', 'draft'],
  sent: ['sentitems', 'sent'],
  outbox: ['outbox'],
  archive: ['archive', GMAIL_SYNTHETIC_ARCHIVE_ID],
  allmail: ['allmail', 'all'],
  spam: ['junkemail', 'junk', 'spam'],
  trash: ['deleteditems', 'trash'],
} as const

export type FolderKey = keyof typeof NAMES

type NamedFolder = Pick<Folder, 'id' | 'wellKnownName'>

export const FOLDER_KEYS = Object.keys(NAMES) as readonly FolderKey[]

const forEachKey = <Value>(makeValue: (key: FolderKey) => Value) =>
  Object.fromEntries(FOLDER_KEYS.map(key => [key, makeValue(key)])) as Readonly<Record<FolderKey, Value>>

const keyOfName: ReadonlyMap<string, FolderKey> = new Map(
  FOLDER_KEYS.flatMap(key => NAMES[key].map(name => [name, key] as const)),
)

/** Also turns a hint from a request back into the key. */
export const folderKeyOfName = (name: string | null | undefined): FolderKey | null =>
  (typeof name === 'string' && keyOfName.get(name.toLowerCase())) || null

/**
 * Prefers the provider's well-known name to the id: on IMAP the id is a path that the user may have chosen.
 */
export const folderKeyOf = (folder: NamedFolder | null | undefined): FolderKey | null =>
  folderKeyOfName(folder?.wellKnownName) ?? folderKeyOfName(folder?.id)

export const FOLDER_MATCHERS = forEachKey(key => (folder: NamedFolder) => folderKeyOf(folder) === key)

export const FOLDER_KEY_WELL_KNOWN = forEachKey(key => NAMES[key][0])

/** Whether a folder stands in front of those that the user made. */
export const isPinnedFolder = (folder: NamedFolder): boolean => folderKeyOf(folder) !== null

export const isTrashWellKnownName = (name: string | null | undefined): boolean =>
  folderKeyOfName(name) === 'trash'

/** The folders that can be shown for all accounts together. */
export const AGGREGATE_KEYS = ['inbox', 'drafts', 'sent', 'archive', 'spam', 'trash'] as const

export const AGGREGATE_MARK_READ_KEYS = ['inbox', 'archive', 'spam', 'trash'] as const

/** The roles that IMAP folders can have, each with its folder key. */
export const IMAP_ROLE_KEYS = {
  inbox: 'inbox',
  sent: 'sent',
  drafts: 'drafts',
  trash: 'trash',
  junk: 'spam',
  archive: 'archive',
} as const satisfies Record<string, FolderKey>

export type ImapFolderRole = keyof typeof IMAP_ROLE_KEYS

/**
 * The names that IMAP servers give to these folders, in the languages of the application and related ones.
 * They only decide IMAP roles: a Gmail label "Papierkorb" is not the trash.
 */
const IMAP_FOLDER_NAMES: Readonly<Record<Exclude<ImapFolderRole, 'inbox'>, readonly string[]>> = {
  sent: [
    'Sent, Sent Items, Sent Mail, Sent-Mail, Sent Messages',
    '已发送, 已发送邮件, 已发邮件, 寄件備份, 已傳送, 已傳送郵件, 已寄出',
    '送信済み, 送信済みアイテム, 送信済みメール, 送信済みトレイ, 보낸편지함, 보낸 편지함, 보낸메일함',
    'Gesendet, Gesendete Elemente, Gesendete Objekte, Verzonden, Verzonden items',
    'Enviados, Elementos enviados, Enviadas, Itens Enviados',
    'Envoyés, Éléments envoyés, Messages envoyés, Inviata, Inviati, Posta inviata',
    'Отправленные, Wysłane, Elementy wysłane',
    'المرسلة, البريد المرسل, العناصر المرسلة, נשלח, דואר נשלח, פריטים שנשלחו',
    'ส่งแล้ว, รายการที่ส่ง, भेजे गए, भेजे गए आइटम, Terkirim, Item Terkirim, Dihantar, Item Dihantar',
    'Skickat, Skickade, Skickade objekt, Sendt, Sendt post, Sendte elementer, Lähetetyt',
    'Odeslané, Odeslaná pošta, Odoslané, Odoslaná pošta, Elküldött, Elküldött elemek, Trimise, Elemente trimise',
    'Gönderilmiş Öğeler, Gönderilenler, Απεσταλμένα, Надіслані',
  ],
  drafts: [
    'Drafts, Draft',
    '草稿, 草稿箱, 草稿匣, 下書き, 임시보관함, 임시 보관함',
    'Entwürfe, Concepten, Borradores, Rascunhos, Brouillons, Bozze',
    'Черновики, Robocze, Wersje robocze, Kopie robocze',
    'المسودات, مسودات, טיוטות, ร่างจดหมาย, แบบร่าง, ड्राफ़्ट, ड्राफ्ट, Draf',
    'Utkast, Kladd, Kladder, Luonnokset, Koncepty, Piszkozatok, Ciorne, Schițe, Taslaklar, Πρόχειρα, Чернетки',
  ],
  trash: [
    'Trash, Bin, Deleted, Deleted Items, Deleted Messages',
    '已删除, 已删除邮件, 废纸篓, 垃圾桶, 刪除的郵件, 已刪除',
    'ゴミ箱, ごみ箱, 削除済みアイテム, 휴지통, 지운편지함, 지운 편지함',
    'Papierkorb, Gelöscht, Gelöschte Elemente, Gelöschte Objekte, Prullenbak, Verwijderde items',
    'Papelera, Elementos eliminados, Lixeira, Itens Excluídos',
    'Corbeille, Éléments supprimés, Cestino, Posta eliminata',
    'Корзина, Удаленные, Удалённые, Kosz, Elementy usunięte',
    'المهملات, سلة المهملات, العناصر المحذوفة, אשפה, פריטים שנמחקו',
    'ถังขยะ, รายการที่ถูกลบ, ट्रैश, हटाए गए आइटम, Sampah, Tong Sampah, Item Terhapus, Item Dipadamkan',
    'Messages supprimés, Elementi eliminati, Itens eliminados',
    'Papperskorgen, Borttaget, Borttagna objekt, Papirkurv, Slettet post, Slettede elementer, Roskakori, Poistetut',
    'Koš, Odstraněná pošta, Kôš, Odstránená pošta, Törölt elemek, Lomtár, Elemente șterse, Coș de gunoi',
    'Çöp Kutusu, Silinmiş Öğeler, Διαγραμμένα, Кошик, Видалені',
  ],
  junk: [
    'Junk, Junk Mail, Junk Email, Junk E-mail, Spam, Bulk, Bulk Mail',
    '垃圾邮件, 垃圾郵件, 迷惑メール, 스팸메일함, 스팸편지함, 스팸함, 정크 메일',
    'Spamverdacht, Junk-E-Mail, Ongewenste e-mail',
    'Correo no deseado, Lixo Eletrônico, Courrier indésirable, Indésirables, Posta indesiderata',
    'Спам, Нежелательная почта, Wiadomości-śmieci',
    'البريد العشوائي, البريد غير الهام, ספאם, דואר זבל',
    'สแปม, จดหมายขยะ, อีเมลขยะ, स्पैम, जंक ईमेल, Email Sampah, E-mel Remeh',
    'Skräppost, Uønsket mail, Uønsket e-mail, Søppelpost, Roskaposti, Nevyžádaná pošta, Nevyžiadaná pošta',
    'Levélszemét, E-mail nedorit, Gereksiz E-posta, Ανεπιθύμητη αλληλογραφία, Небажана пошта',
  ],
  archive: [
    'Archive, Archives',
    '归档, 存档, 封存, アーカイブ, 보관함, 보관 편지함',
    'Archiv, Archief, Archivo, Arquivo, Arquivo Morto, Archivio',
    'Архив, Archiwum, الأرشيف, أرشيف, ארכיון, เก็บถาวร, संग्रह, Arsip, Arkib',
    'Arkiv, Arkisto, Archív, Archívum, Arhivă, Arşiv, Αρχειοθήκη, Архів',
  ],
}

const comparable = (name: string): string => name.normalize('NFC').toLowerCase()

const imapRoleByName: ReadonlyMap<string, ImapFolderRole> = new Map(
  Object.entries(IMAP_FOLDER_NAMES).flatMap(([role, lines]) =>
    lines.flatMap(line => line.split(', ')).map(name => [comparable(name), role as ImapFolderRole] as const),
  ),
)

/**
 * Finds the role of an IMAP folder by its name, in any letter case. The inbox is not found by name: the
 * protocol gives it a fixed path.
 */
export const imapRoleOfName = (name: string): ImapFolderRole | null =>
  imapRoleByName.get(comparable(name)) ?? null
