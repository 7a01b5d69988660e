/** The sheets over the Main Menu's room list. */
export type SheetName = 'friends' | 'orvelle-action' | 'create-orvelle' | 'join-orvelle'
