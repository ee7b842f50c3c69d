/** The public directory of agent skills. The daemon searches it, and people may paste links to it. */

export const SKILLS_SH_DEFAULT = 'https://skills.sh';

/** The directory's name in texts for people and agents. */
export const SKILLS_SH_NAME = 'skills.sh';
