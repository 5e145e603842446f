# Converts one document in a Word or WPS process of its own, and prints one line of JSON.
param(
    [Parameter(Mandatory = $true)][ValidateSet('import', 'export', 'source-pages')][string]$Mode,
    [Parameter(Mandatory = $true)][ValidateSet('word', 'wps')][string]$Engine,
    [Parameter(Mandatory = $true)][string]$InputPath,
    [Parameter(Mandatory = $true)][string]$OutputPath,
    [Parameter(Mandatory = $true)][string]$IdentityPath,
    [string]$ProcessStatePath = ''
)

$ErrorActionPreference = 'Stop'
$clock = [Diagnostics.Stopwatch]::StartNew()
$utf8 = New-Object Text.UTF8Encoding($false)
[Console]::OutputEncoding = $utf8
. (Join-Path $PSScriptRoot 'legacy_office_process.ps1')
. (Join-Path $PSScriptRoot 'office_source_pages.ps1')

$FormatDoc = 0
$FormatDocx = 12
$DoNotSave = 0
$MacrosForcedOff = 3
$Clients = @{
    word = @{ ProgramId = 'Word.Application'; ProcessName = 'WINWORD' }
    wps  = @{ ProgramId = 'KWPS.Application'; ProcessName = 'wps' }
}
$ExitCodes = @{ '' = 0; CLIENT_MISSING = 10; CLIENT_ISOLATION_FAILED = 20; CONVERSION_FAILED = 20; UNKNOWN = 30 }

$application = $null
$document = $null
$isOwned = $false
$updatedLinks = $null
$version = ''
$outcome = $null

function Remove-ComReference($Reference) {
    try { [void][Runtime.InteropServices.Marshal]::FinalReleaseComObject($Reference) } catch { }
}

function Close-Document($Opened) {
    try { [void]$Opened.Close($DoNotSave) } finally { Remove-ComReference $Opened }
}

function Save-Document($Opened, [string]$Path, [int]$Format) {
    try {
        # LockComments, Password, AddToRecentFiles, WritePassword, ReadOnlyRecommended, EmbedTrueTypeFonts,
        # SaveNativePictureFormat, SaveFormsData, SaveAsAOCELetter, Encoding, InsertLineBreaks, AllowSubstitutions,
        # LineEnding, AddBiDiMarks
        [void]$Opened.SaveAs2($Path, $Format, $false, '', $false, '', $false, $false, $false, $false, $false, 0, $false, $false, 0, $false)
    } catch {
        [void]$Opened.SaveAs($Path, $Format)
    }
}

try {
    $client = $Clients[$Engine]
    $source = (Resolve-Path -LiteralPath $InputPath).ProviderPath
    $target = [IO.Path]::GetFullPath($OutputPath)
    [void][IO.Directory]::CreateDirectory([IO.Path]::GetDirectoryName($target))
    $existingIds = @(Get-Process -Name $client.ProcessName -ErrorAction SilentlyContinue | ForEach-Object { $_.Id })

    try {
        $application = New-Object -ComObject $client.ProgramId
    } catch {
        $outcome = @{ Code = 'CLIENT_MISSING'; Message = 'The requested Office client is unavailable.' }
        throw
    }

    # ConfirmConversions, ReadOnly, AddToRecentFiles, seven that are left alone, Visible
    $unset = [Type]::Missing
    $document = $application.Documents.Open($IdentityPath, $false, $true, $false, $unset, $unset, $unset, $unset, $unset, $unset, $unset, $false)
    $identity = Get-MorvekOfficeIdentity $application $document $client.ProcessName $existingIds
    if ($null -eq $identity) {
        $outcome = @{
            Code    = 'CLIENT_ISOLATION_FAILED'
            Message = 'Cannot identify a separate Office automation instance. Close the Office client and retry.'
        }
        throw $outcome.Message
    }
    $isOwned = $true
    if ($ProcessStatePath) {
        $state = [ordered]@{ engine = $Engine; identity = $identity; owned = $true }
        [IO.File]::WriteAllText($ProcessStatePath, (ConvertTo-Json $state -Compress), $utf8)
    }
    Close-Document $document
    $document = $null

    # Not every release of either program knows every one of these.
    try { $version = [string]$application.Version } catch { }
    try { $application.Visible = $false } catch { }
    try { $application.DisplayAlerts = 0 } catch { }
    try { $application.AutomationSecurity = $MacrosForcedOff } catch { }
    try { $application.ScreenUpdating = $false } catch { }
    try { $application.Options.SaveNormalPrompt = $false } catch { }
    # A link would pull in what nobody has reviewed. The option is the user's own, and is put back at the end.
    try {
        $updatedLinks = $application.Options.UpdateLinksAtOpen
        $application.Options.UpdateLinksAtOpen = $false
    } catch { }

    $document = $application.Documents.Open($source, $false, $true, $false)
    switch ($Mode) {
        'source-pages' { Write-MorvekOfficeSourcePages $document $target }
        'import' {
            # Before the save, which may lay the pages out anew. The import is good without them.
            try { Write-MorvekOfficeSourcePages $document ($target + '.pages.json') } catch { }
            Save-Document $document $target $FormatDocx
        }
        'export' { Save-Document $document $target $FormatDoc }
    }
    Close-Document $document
    $document = $null

    if (-not [IO.File]::Exists($target) -or (New-Object IO.FileInfo($target)).Length -eq 0) {
        throw 'The Office client did not create an output file.'
    }
    $outcome = @{ Code = ''; Message = '' }
} catch {
    if ($null -eq $outcome) {
        $text = ([string]$_.Exception.Message -replace '[\r\n]+', ' ').Trim()
        $outcome = @{ Code = 'CONVERSION_FAILED'; Message = $text.Substring(0, [Math]::Min(500, $text.Length)) }
    }
} finally {
    if ($null -ne $document) {
        try { Close-Document $document } catch { }
    }
    if ($null -ne $application) {
        if ($null -ne $updatedLinks) {
            try { $application.Options.UpdateLinksAtOpen = $updatedLinks } catch { }
        }
        # A document that the user opened meanwhile may have landed in our process.
        try {
            if ($isOwned -and $application.Documents.Count -eq 0) { [void]$application.Quit() }
        } catch { }
        Remove-ComReference $application
    }
    [GC]::Collect()
    [GC]::WaitForPendingFinalizers()
    if ($ProcessStatePath) { Remove-Item -LiteralPath $ProcessStatePath -Force -ErrorAction SilentlyContinue }
}

if ($null -eq $outcome) { $outcome = @{ Code = 'UNKNOWN'; Message = 'The Office conversion returned no result.' } }
$result = [ordered]@{
    success    = $outcome.Code -eq ''
    engine     = $Engine
    version    = $version
    durationMs = $clock.ElapsedMilliseconds
    errorCode  = $outcome.Code
    message    = $outcome.Message
}
[Console]::Out.WriteLine((ConvertTo-Json $result -Compress))
exit $ExitCodes[$outcome.Code]
