export type WindowKind = 'main' | 'attachmentPreview' | 'emailDetail'

/** Reads from the query of a window's address what it shows as long as it lives. */
export const windowKindOf = (search: string): WindowKind => {
  const query = new URLSearchParams(search)
  if (query.get('preview') === '1') return 'attachmentPreview'
  return query.get('emailDetail') === '1' ? 'emailDetail' : 'main'
}
