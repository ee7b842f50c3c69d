import { EuroIcon, UserIcon } from '../../ui/icons.ts';

// The pages that the sidebar's menu names. All others stay out of the page's first script.

export const PROFILE_PAGE = { label: 'Über dich', icon: UserIcon };
export const COSTS_PAGE = { label: 'Kosten', icon: EuroIcon };
