/** The public directory of agent skills, which the daemon searches and whose links people may paste. */

export const SKILLS_SH_DEFAULT = 'https://skills.sh';

/** The directory's name in texts for people and agents. */
export const SKILLS_SH_NAME = 'skills.sh';
