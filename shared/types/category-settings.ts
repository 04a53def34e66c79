/** The category tabs of the inbox. The mail server stores the setting for all clients of the user. */
export type UnifiedCategorySettings = Readonly<{ enabled: boolean; categories: readonly string[] }>
