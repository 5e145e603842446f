# Which word-processor process is ours. One that the user had running is never used, quit or killed.

function Get-MorvekOfficeIdentity {
    param($Application, $IdentityDocument, [string]$ProcessName, [int[]]$ExistingProcessIds)

    $handle = 0
    try { $handle = [long]$Application.Hwnd } catch { }
    if ($handle -eq 0) {
        try { $handle = [long]$IdentityDocument.Windows.Item(1).Hwnd } catch { }
    }
    if ($handle -eq 0) { return $null }

    if (-not ('Morvek.OfficeWindow' -as [type])) {
        Add-Type -Namespace Morvek -Name OfficeWindow -MemberDefinition (
            '[DllImport("user32.dll")] public static extern uint GetWindowThreadProcessId(IntPtr window, out uint processId);')
    }
    [uint32]$ownerId = 0
    [void][Morvek.OfficeWindow]::GetWindowThreadProcessId([IntPtr]$handle, [ref]$ownerId)
    if ($ownerId -eq 0 -or $ExistingProcessIds -contains [int]$ownerId) { return $null }

    $process = Get-Process -Id $ownerId -ErrorAction SilentlyContinue
    if ($null -eq $process -or $process.ProcessName -ine $ProcessName) { return $null }
    return [ordered]@{
        processId         = [int]$ownerId
        processName       = $ProcessName
        # As text: the number is too large for a reader of JSON.
        startTimeUtcTicks = [string]$process.StartTime.ToUniversalTime().Ticks
    }
}

function Stop-MorvekOwnedOffice {
    param([string]$StatePath)

    if (-not (Test-Path -LiteralPath $StatePath)) { return }
    $state = [IO.File]::ReadAllText($StatePath) | ConvertFrom-Json
    $identity = $state.identity
    if ($state.owned -isnot [bool] -or -not $state.owned -or $null -eq $identity) { return }

    $process = Get-Process -Id $identity.processId -ErrorAction SilentlyContinue
    if ($null -eq $process) { return }
    # While we hold its handle, the system gives the id to no other process.
    [void]$process.Handle
    if ($process.ProcessName -ine $identity.processName) { return }
    if ([string]$process.StartTime.ToUniversalTime().Ticks -ne [string]$identity.startTimeUtcTicks) { return }
    $process.Kill()
    [void]$process.WaitForExit(3000)
}
