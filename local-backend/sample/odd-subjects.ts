/** Unusual subjects that lists, windows, logs and file names must be able to handle. */
export const ODD_SUBJECTS: readonly string[] = [
  '',
  '   ',
  'ok',
  'Re: Fwd: AW: Re: RE: Fwd: WG: Re: the printer, again',
  `Minutes, agenda, seating plan, parking permits and everything else that did not fit into the last mail, ${'and the mail before that, '.repeat(16)}sorry`,
  'Donaudampfschifffahrtsgesellschaftskapitänsmützenabzeichenverleihungsurkunde',
  '<b>Not bold</b> & "quoted" \'twice\' <script>alert(1)</script>',
  'C:\\reports\\..\\2026/summary?.pdf: final*FINAL',
  '👩‍👩‍👧‍👦 🏳️‍🌈 👍🏽 🇳🇴 weekend plans 🎉🎉🎉',
  'Meeting العميل الجديد at 10:30 (غرفة 4)',
  'תשובה: Re: הצעה (v2.1) — draft',
  'Cafe\u0301 or café, stru\u0336c\u0336k\u0336 out, and zero\u200bwidth\u200bspaces',
  'First\tafter a tab, then\u00a0a hard blank\u2028and a new line',
  '𝓕𝓪𝓷𝓬𝔂 letters, ﬁne ligatures, ＦＵＬＬ ＷＩＤＴＨ',
  '100 % {name} %s $1 $& \\n done?',
]
