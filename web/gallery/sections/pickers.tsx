/*
 * Shows the pickers for agents, projects, departments and folders next to the small displays of
 * where something belongs. Most pickers are controlled: their value lives in a state of Pickers
 * and comes back through the setter passed as the change handler. The states are separate, except
 * that the chosen lead is also handed to the multi picker as the agent to exclude. Starting values
 * come from the shared sample records, so the ids match those used elsewhere in the gallery.
 */
import { useState } from 'react';
import { FolderIcon, LaptopIcon } from '../../src/ui/icons.ts';
import { DepartmentBadge } from '../../src/widgets/departments/department-badge.tsx';
import { DepartmentPicker } from '../../src/widgets/departments/department-picker.tsx';
import { AgentMultiPicker } from '../../src/widgets/pickers/agent-multi-picker.tsx';
import { AgentPicker } from '../../src/widgets/pickers/agent-picker.tsx';
import { ChoiceTile } from '../../src/widgets/pickers/choice-tile.tsx';
import { ProjectBreadcrumb } from '../../src/widgets/pickers/project-breadcrumb.tsx';
import { ProjectPicker } from '../../src/widgets/pickers/project-picker.tsx';
import { RemoteFolderBrowser } from '../../src/widgets/pickers/remote-folder-browser.tsx';
import { Sample, Samples } from '../sample.tsx';
import { researcher, website } from '../samples/workforce.ts';

/**
 * Passed to DepartmentBadge together with departmentId "buero"; the two ids have to stay equal for
 * the badge to have a matching entry in this list.
 */
const departments = [{ id: 'buero', name: 'Büro', symbol: 'briefcase', parentId: null }];

/**
 * The two department pickers get a target and a value but no change handler, so a choice made in
 * them is not held in this component.
 */
export function Pickers() {
  // The empty string means that no lead is chosen yet. It is also the exclude value of the multi
  // picker until then.
  const [lead, setLead] = useState('');
  const [members, setMembers] = useState([researcher.id]);
  const [parent, setParent] = useState(website.id);
  // Holds "norv" or "own". Each tile compares it with its own word, so exactly one of the two is
  // active at a time.
  const [place, setPlace] = useState('norv');
  // An empty string is falsy, so the sample keeps its general caption until the folder browser
  // reports a choice; after that the caption shows the chosen folder.
  const [folder, setFolder] = useState('');
  return (
    <Samples>
      <Sample name="Ein Agent">
        <AgentPicker label="Leitung" value={lead} onChange={setLead} />
      </Sample>
      <Sample name="Ein Projekt">
        <ProjectPicker label="Übergeordnetes Projekt" value={parent} onChange={setParent} />
      </Sample>
      <Sample name="Die Abteilung eines Agenten">
        <DepartmentPicker
          label="Abteilung"
          target={{ agentId: researcher.id }}
          value={researcher.departmentId}
        />
      </Sample>
      <Sample name="Die Abteilung eines Projekts">
        <DepartmentPicker label="Abteilung" target={{ projectId: website.id }} value={null} />
      </Sample>
      <Sample name="Mehrere Agenten">
        <AgentMultiPicker selection={members} onChange={setMembers} exclude={lead} />
      </Sample>
      <Sample name="Wo etwas liegt">
        <ProjectBreadcrumb projectId={website.id} />
        <DepartmentBadge departmentId="buero" departments={departments} />
      </Sample>
      <Sample name="Einer von zwei Wegen" wide>
        <div className="grid gap-2 sm:grid-cols-2">
          <ChoiceTile
            isActive={place === 'norv'}
            onClick={() => setPlace('norv')}
            icon={<FolderIcon aria-hidden />}
            title="Neuer Ordner"
          >
            Norvd legt ihn an und sichert ihn
          </ChoiceTile>
          <ChoiceTile
            isActive={place === 'own'}
            onClick={() => setPlace('own')}
            icon={<LaptopIcon aria-hidden />}
            title="Eigener Ordner"
          >
            Die Agenten arbeiten in deinem Ordner
          </ChoiceTile>
        </div>
      </Sample>
      <Sample name={folder ? `Gewählt: ${folder}` : 'Ein Ordner auf einem anderen Gerät'} wide>
        <RemoteFolderBrowser deviceId="dev_mac" deviceName="Adas Mac" onChoose={setFolder} />
      </Sample>
    </Samples>
  );
}
