/** The public directory of agent skills, which the daemon searches and whose links people may paste. */

export const SKILLS_SH_DEFAULT = 'https://skills.sh';

/** What people and agents read as the directory's name. */
export const SKILLS_SH_NAME = 'skills.sh';
