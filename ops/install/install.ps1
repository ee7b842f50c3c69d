# Installs Norvd on Windows: irm __RELEASES_URL__/install.ps1 | iex
# The desktop app always, and on request the daemon in a WSL distribution of its own.
function Write-Ok([string]$Text) {
  Write-Host '✓ ' -ForegroundColor Green -NoNewline
  Write-Host $Text
}

function Stop-Install([string]$Text) {
  Write-Host '✗ ' -ForegroundColor Red -NoNewline
  Write-Host $Text
  throw [OperationCanceledException]$Text
}

function Get-WslDistributions {
  # wsl.exe answers in UTF-16, which arrives with a NUL after each character.
  @(wsl.exe -l -q) | ForEach-Object { ($_ -replace "`0", '').Trim() } | Where-Object { $_ }
}

function Install-Norvd {
  $ErrorActionPreference = 'Stop'
  $ProgressPreference = 'SilentlyContinue'

  if ($env:NORV_KANAL) { Stop-Install 'NORV_KANAL heißt jetzt NORV_CHANNEL' }
  if ($env:NORV_ROLLE) { Stop-Install 'NORV_ROLLE heißt jetzt NORV_ROLE (Wert hier → here, app bleibt app)' }

  $Releases = if ($env:NORV_RELEASES) { $env:NORV_RELEASES.TrimEnd('/') } else { '__RELEASES_URL__' }
  $Channel = if ($env:NORV_CHANNEL) { $env:NORV_CHANNEL } else { 'stable' }

  $Build = [Environment]::OSVersion.Version.Build
  if ($Build -lt 19045) {
    Stop-Install "Windows-Build $Build — Norvd braucht Windows 11 oder Windows 10 22H2."
  }
  $Arch = if ($env:PROCESSOR_ARCHITECTURE -eq 'ARM64') { 'arm64' } else { 'x64' }
  Write-Ok "Windows (Build $Build) · $Arch"

  $Version = $env:NORV_VERSION
  if (-not $Version) {
    try { $Version = "$(Invoke-RestMethod "$Releases/$Channel/latest")".Trim() }
    catch { Stop-Install "Konnte $Releases nicht erreichen." }
  }
  if ($Version -notmatch '\A\d+\.\d+\.\d+(-[A-Za-z0-9_.]+)?\z') { Stop-Install "Unerwartete Version: $Version" }

  # The desktop app
  Write-Host "Lade Norvd $Version…"
  $SetupName = "Norv-Setup-$Version-$Arch.exe"
  $Setup = Join-Path $env:TEMP $SetupName
  $List = Join-Path $env:TEMP "Norv-SHA256SUMS-$Version.txt"
  try { Invoke-WebRequest "$Releases/app/$SetupName" -OutFile $Setup -UseBasicParsing }
  catch { Stop-Install "Download fehlgeschlagen: $Releases/app/$SetupName" }
  try { Invoke-WebRequest "$Releases/$Version/SHA256SUMS" -OutFile $List -UseBasicParsing }
  catch {
    Remove-Item $Setup
    Stop-Install "SHA256SUMS für $Version fehlt."
  }
  $Line = Get-Content $List |
    Where-Object { (($_ -split '\s+')[-1] -replace '^\*', '') -eq $SetupName } |
    Select-Object -First 1
  Remove-Item $List
  if (-not $Line) {
    Remove-Item $Setup
    Stop-Install "$SetupName steht nicht in SHA256SUMS — Abbruch."
  }
  if ((Get-FileHash $Setup -Algorithm SHA256).Hash -ne ($Line -split '\s+')[0]) {
    Remove-Item $Setup
    Stop-Install 'Prüfsumme stimmt nicht — Abbruch.'
  }
  Write-Ok 'Prüfsumme stimmt'
  $Installer = Start-Process $Setup -ArgumentList '/S' -Wait -PassThru
  Remove-Item $Setup
  if ($Installer.ExitCode -ne 0) { Stop-Install "Norvd-App nicht installiert (Code $($Installer.ExitCode))." }
  Write-Ok 'Norvd-App installiert'
  $App = Join-Path $env:LOCALAPPDATA 'Programs\Norv\Norv.exe'

  $Role = $env:NORV_ROLE
  if (-not $Role) {
    Write-Host ''
    Write-Host 'Wo soll Norvd laufen?'
    Write-Host '  1  Mit meinem Server verbinden   (nur die App)'
    Write-Host '  2  Hier auf diesem PC            (WSL2 + Docker, läuft solange der PC an ist)'
    $Role = if ((Read-Host 'Auswahl [1]') -eq '2') { 'here' } else { 'app' }
  }
  if ($Role -ne 'here') {
    Write-Ok 'Fertig. Öffne Norvd und wähle „Mit meinem Server verbinden“.'
    Start-Process $App -ErrorAction SilentlyContinue
    return
  }

  # The daemon in WSL
  $ErrorActionPreference = 'Continue'
  wsl.exe --status *> $null
  if ($LASTEXITCODE -ne 0) {
    Write-Host 'WSL2 wird eingerichtet (Administrator-Rechte, danach ist ein Neustart nötig)…'
    Start-Process wsl.exe -ArgumentList '--install', '--no-distribution' -Verb RunAs -Wait
    Write-Host 'Bitte Windows neu starten und den Befehl danach noch einmal ausführen.' -ForegroundColor Yellow
    return
  }

  if ((Get-WslDistributions) -notcontains 'norv') {
    Write-Host 'Lade Ubuntu 24.04 für WSL…'
    $UbuntuArch = if ($Arch -eq 'arm64') { 'arm64' } else { 'amd64' }
    $Root = Join-Path $env:TEMP "norv-ubuntu-$UbuntuArch.tar.gz"
    $Ubuntu = 'https://cloud-images.ubuntu.com/wsl/noble/current'
    try {
      Invoke-WebRequest "$Ubuntu/ubuntu-noble-wsl-$UbuntuArch-wsl.rootfs.tar.gz" -OutFile $Root -UseBasicParsing -ErrorAction Stop
    } catch { Stop-Install 'Ubuntu ließ sich nicht laden.' }
    $Disk = Join-Path $env:LOCALAPPDATA 'Norv\wsl'
    New-Item -ItemType Directory -Force $Disk | Out-Null
    wsl.exe --import norv $Disk $Root --version 2
    $Imported = $LASTEXITCODE
    Remove-Item $Root
    if ($Imported -ne 0) {
      Stop-Install 'WSL-Distribution konnte nicht angelegt werden. Ist Virtualisierung im BIOS an? (norvd doctor: D104)'
    }
    wsl.exe -d norv -u root -e sh -c "printf '[boot]\nsystemd=true\n[network]\nhostname=norv\n' > /etc/wsl.conf"
    wsl.exe --terminate norv | Out-Null
    Write-Ok 'WSL-Distribution „norv“ angelegt'
  }

  # The script is saved before it runs: of a download that breaks off, nothing may count as success.
  $env:NORV_RELEASES = $Releases
  $env:NORV_VERSION = $Version
  $env:WSLENV = 'NORV_RELEASES/u:NORV_VERSION/u'
  $Commands = 'set -e; apt-get update -qq; apt-get install -y -qq curl ca-certificates; ' +
    'curl -fsSL $NORV_RELEASES/install.sh -o /tmp/norv-install.sh; ' +
    'sh /tmp/norv-install.sh --local --yes --version $NORV_VERSION'
  wsl.exe -d norv -u root -e sh -c $Commands
  if ($LASTEXITCODE -ne 0) {
    Stop-Install 'norvd konnte in WSL nicht eingerichtet werden (wsl -d norv, dann norvd doctor).'
  }

  # A sleeping process keeps the distribution running, and with it the daemon.
  $Task = @{
    TaskName = 'Norv (WSL)'
    Trigger = New-ScheduledTaskTrigger -AtLogOn -User "$env:USERDOMAIN\$env:USERNAME"
    Action = New-ScheduledTaskAction -Execute 'wsl.exe' -Argument "-d norv -u root -- sh -c 'exec sleep infinity'"
    Settings = New-ScheduledTaskSettingsSet -AllowStartIfOnBatteries -DontStopIfGoingOnBatteries `
      -ExecutionTimeLimit ([TimeSpan]::Zero) -Hidden
  }
  Register-ScheduledTask @Task -Force -ErrorAction Stop | Out-Null
  Start-ScheduledTask -TaskName $Task.TaskName
  Write-Ok 'Autostart eingerichtet (Aufgabe „Norv (WSL)“)'
  Write-Ok 'Fertig. Öffne Norvd und wähle „Hier auf diesem PC“.'
  Start-Process $App -ErrorAction SilentlyContinue
}

# Run through `iex`, the script is part of the person's own session: `exit` would close the window with the message.
try { Install-Norvd }
catch [OperationCanceledException] {
  if ($PSCommandPath) { exit 1 }
  $global:LASTEXITCODE = 1
}
