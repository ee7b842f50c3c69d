/** Words that say nothing about the subject of a text. */
export const STOP_WORDS = new Set(
  `aber alle allem allen aller alles als also am an ander andere anderem anderen anderer anderes auch auf aus bei beim
  bin bis bist da damit dann das dass dein deine dem den denn der des dessen deshalb die dies diese diesem diesen dieser
  dieses doch dort du durch ein eine einem einen einer eines einfach er es etwas euch euer eure für gab gibt geht gehen
  gerade habe haben hast hat hatte hatten hier hin hinter ich ihm ihn ihnen ihr ihre im in ins ist ja jede jedem jeden
  jeder jedes jetzt kann kannst kein keine können könnte mach machen mal man mehr mein meine mich mir mit muss musst nach
  nicht nichts noch nun nur ob oder ohne schon sehr sein seine sich sie sind so soll sollen sollte sonst über um und uns
  unser unsere unter viel vom von vor war waren warst was weg weil weiter welche welchem welchen welcher welches wenn wer
  werde werden wie wieder wir wird wirst wo wollen wollte würde würden zu zum zur zwar zwischen
  wann warum weshalb wieso wieviel woher wohin wofür womit wem wen wessen müssen müsste müssten musste mussten darf
  dürfen durfte möchte möchten wurde wurden worden gewesen wäre wären hätte hätten konnte konnten könnten sollten
  wollten seit wegen während ganz
  hallo hi hey danke bitte okay ok gut super klar genau
  a an and are as at be but by for from has have i in is it its of on or that the this to was we were what when where
  which who why will with you`.split(/\s+/),
);
