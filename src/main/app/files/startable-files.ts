/** Programs, installers, scripts and shortcuts, by system. */
const STARTABLE: ReadonlySet<string> = new Set(
  [
    'appinstaller application appref-ms appx appxbundle bat chm cmd com cpl diagcab exe gadget hta inf jse',
    'library-ms lnk mht msc msh msi msix msixbundle msp mst pif ps1 ps2 psc1 psm1 reg scf scr sct search-ms',
    'settingcontent-ms url vb vbe vbs vbscript website ws wsc wsf wsh xbap xll',
    'action app applescript command dmg fileloc inetloc mpkg pkg scpt scptd terminal tool webloc workflow',
    'appimage bash bin csh deb desktop fish flatpak flatpakref ksh out rpm run sh snap zsh',
    'air jar jnlp js lua mjs php pl py pyc pyw pyz rb',
  ].flatMap(list => list.split(' ')),
)

/** Whether opening the file runs what is in it. The system decides by the same ending, also of a mere ".bat". */
export const isStartable = (fileName: string): boolean => {
  const [, ending = ''] = /\.([^.]+)$/.exec(fileName.replace(/[.\s]+$/, '')) ?? []
  return STARTABLE.has(ending.toLowerCase())
}
