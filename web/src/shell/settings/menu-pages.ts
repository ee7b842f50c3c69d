import { EuroIcon, UserIcon } from '../../ui/icons.ts';

// The pages that have an entry in the sidebar's menu. Kept in a separate file, because the others must not be part of
// the page's first script.

export const PROFILE_PAGE = { label: 'Über dich', icon: UserIcon };
export const COSTS_PAGE = { label: 'Kosten', icon: EuroIcon };
