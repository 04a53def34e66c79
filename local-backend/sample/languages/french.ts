/*
 * Provides the French share of the sample mail, with accents in names, subjects and bodies.
 * LANGUAGES lists it once among its 24 entries.
 */
import type { Language } from './language.ts'

/**
 * The month stands in parentheses in both subjects that use it. That keeps the grammar right for
 * any value, because "de" would have to become "d’" before "avril" or "octobre". French also puts
 * a space before a colon or question mark, so the quote line ends in " :" and not in ":" alone.
 * The reply prefix differs from the English one only in its capital E, so the two are equal only
 * when case is ignored. Addresses drop the accents of the names.
 */
export const french: Language = {
  locale: 'fr-FR',
  people: [
    ['Éloïse Garnier', 'Éloïse', 'eloise.garnier'],
    ['Jean-Noël Lefèvre', 'Jean-Noël', 'jn.lefevre'],
    ['Aïcha Benhaddou', 'Aïcha', 'aicha.benhaddou'],
  ],
  greeting: 'Bonjour {name},',
  closing: 'Bien cordialement,',
  quoteLine: 'Le {date}, {name} a écrit :',
  replyPrefix: 'RE: ',
  conversations: [
    {
      subject: 'Devis n° {number} pour la salle des fêtes',
      text: 'Voici le devis corrigé. Le traiteur peut servir à partir de 19 h 30, et la sono est comprise. Qu’en pensez-vous ?',
    },
    {
      subject: 'Compte rendu de la réunion ({month})',
      text: 'Vous trouverez ci-joint le compte rendu. Il reste à décider de la date du déménagement et du choix des peintures.',
    },
    {
      subject: 'Où en est la traduction ?',
      text: 'L’imprimeur attend le texte vendredi matin. S’il manque seulement la préface, nous pouvons déjà envoyer le reste.',
    },
  ],
  replies: [
    'C’est parfait, merci !',
    'Je m’en occupe dès demain.',
    'D’accord sur le principe, mais pas avant jeudi.',
  ],
  newsletters: [
    {
      sender: ['La Malle aux Fromages', 'bonjour@malle-aux-fromages.example'],
      subject: 'Notre sélection du mois ({month}) : trois chèvres à découvrir',
      text: 'Des fromages de petites fermes, livrés au frais. Et pour les gourmands, la recette de la tarte aux poireaux.',
    },
  ],
  receipts: [
    {
      sender: ['Librairie du Canal', 'commandes@librairie-du-canal.example'],
      subject: 'Votre commande {number} a été expédiée',
      text: 'Votre colis a quitté notre entrepôt. Il arrivera chez vous sous trois jours ouvrés.',
    },
  ],
  notices: [
    {
      sender: ['Mairie de Valcreuse', 'info@valcreuse.example'],
      subject: 'Travaux rue des Tilleuls : circulation coupée',
      text: 'La rue sera fermée de 8 h à 17 h. Les riverains peuvent passer à pied.',
    },
  ],
  meetings: [
    { subject: 'Invitation : point {project}', text: 'Ordre du jour : le calendrier et les retards.' },
  ],
}
